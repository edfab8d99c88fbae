import { addAccountHooks } from '../account/lifecycle'
import { messageKinds } from '../chat/bubble'
import { cardActions } from '../chat/cards'
import { threadActions } from '../chat/header'
import { featureInstructions } from '../chat/history'
import { threadPanel } from '../chat/panel'
import { promptParts } from '../chat/prompt'
import { replyRequests } from '../chat/reply'
import { promptGates } from '../chat/send'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/toast'
import { applyFromChatBlock } from './apply'
import { folderBriefing } from './context'
import { loadChatFolderFiles, selectChatFolder } from './folder'
import { adoptLinks } from './links'
import { noticeKind } from './notice'
import { workspacePanel } from './panel'
import { processChatAICmd } from './reading'
import { joinPathRefs, pathRefsOf } from './references'
import { promptPaths, sentPaths } from './references-view'
import './update'

threadPanel.add({ name: 'workspace', order: 40, view: workspacePanel })
threadActions.add({
  name: 'workspace',
  order: 40,
  icon: 'folder-tree',
  label: 'Adicionar ou trocar pasta',
  act: selectChatFolder,
  when: () => !!window.workspace,
})

// Reads the folder before each prompt, so that the model gets the current list of files.
promptGates.add({ name: 'workspace', order: 90, check: ({ thread }) => loadChatFolderFiles(thread).then(() => false) })
cardActions.add({ name: 'apply-code', act: applyFromChatBlock })
featureInstructions.add({ name: 'workspace', order: 10, text: folderBriefing })
replyRequests.add({ name: 'file', fulfil: processChatAICmd })

promptParts.add({
  name: 'paths',
  order: 20,
  waits: thread => pathRefsOf(thread).length > 0,
  join: joinPathRefs,
  view: promptPaths,
})
messageKinds.add(noticeKind, { name: 'paths', order: 80, draws: ({ pathRefs }) => !!pathRefs, view: sentPaths })

const desktop = window.velmoraDesktop
if (desktop) {
  addAccountHooks({
    name: 'desktop',
    order: 10,
    begin({ userId }) {
      void desktop.setAccount?.(`${userId}`)
      void adoptLinks().then(() => loadChatFolderFiles())
    },
    end: () => void desktop.setAccount?.(null),
  })
  desktop.onDownload?.(path => coopToast(t('Salvo em {caminho}', { caminho: path })))
  // Conversations with coding agents are stored here alone, so the browser must not delete them to make room.
  void navigator.storage?.persist()
}
