import { addAccountHooks } from '../account/lifecycle'
import { messageKinds } from '../chat/bubble'
import { threadPanel } from '../chat/panel'
import { promptParts } from '../chat/prompt'
import { promptTools } from '../chat/prompt-box'
import { promptGates } from '../chat/send'
import { t } from '../kernel/language'
import { services } from '../kernel/services'
import { filesPanel } from './panel'
import { addButton, promptFiles } from './prompt-files'
import { resumeReading, stopAllReading } from './reading'
import { saveToFiles } from './saving'
import { sentFiles } from './sent-files'
import { attach, joinFiles, stagedFiles } from './staged'

declare module '../kernel/services' {
  interface Services {
    documents?: {
      saveToFiles: typeof saveToFiles
      attach: typeof attach
    }
  }
}
services.documents = { saveToFiles, attach }

promptParts.add({
  name: 'files',
  order: 10,
  waits: thread => stagedFiles(thread).length > 0,
  join: joinFiles,
  view: promptFiles,
})
threadPanel.add({ name: 'files', order: 10, view: filesPanel })
promptTools.add({ name: 'file', order: 5, view: addButton })

promptGates.add({
  name: 'files',
  order: 45,
  check: ({ thread, isTyped }) =>
    isTyped && stagedFiles(thread).some(file => file.extracting) && t('Aguarde: o arquivo ainda está sendo lido.'),
})

messageKinds.add({
  name: 'files',
  order: 90,
  draws: ({ attachedFiles, isHtml }) => !!attachedFiles && !isHtml,
  view: sentFiles,
})

addAccountHooks({ name: 'documents', order: 50, shown: resumeReading, end: stopAllReading })
