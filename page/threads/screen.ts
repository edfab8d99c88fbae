import { screens } from '../kernel/frame'
import { services } from '../kernel/services'
import { chatHeader } from './header'
import './header-folder'
import { threadPanel } from './panel'

/** An open thread. */
screens.chat = {
  top: chatHeader,
  main: () => services.chat?.view(),
  right: () => threadPanel.map(section => section.view()),
}
