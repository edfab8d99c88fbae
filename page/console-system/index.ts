import './system.css'
import { platformParts } from '../console/tabs'
import { html } from '../kernel/markup'
import { apisView, enterApis, keysView } from './apis'
import { enterSearch, searchView } from './search'

platformParts.add({
  name: 'ia',
  label: 'IA & APIs',
  icon: 'cpu',
  order: 10,
  enter: enterApis,
  view: () => html`${apisView()} ${keysView()}`,
})

platformParts.add({ name: 'busca', label: 'Busca', icon: 'globe', order: 30, enter: enterSearch, view: searchView })
