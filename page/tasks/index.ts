import { copyText } from '../chat/actions'
import { messageKinds } from '../chat/bubble'
import { promptGates } from '../chat/send'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/toast'
import { taskView } from './card'
import { handleTaskCommand } from './command'
import './connections'
import { intentIn } from './draft'

promptGates.add({
  name: 'task',
  // Before the command that renames threads, so that "/task" can be about a name.
  order: 45,
  check(prompt) {
    const intent = intentIn(prompt.text)
    return intent !== null && { answer: handleTaskCommand(prompt, intent) }
  },
})

messageKinds.add({
  name: 'task',
  draws: ({ task }) => !!task,
  view: taskView,
  async copy({ task }) {
    const { title = '', desc = '', url = '' } = task as Record<string, string | undefined>
    if (await copyText([title, desc, url].filter(Boolean).join('\n\n'))) coopToast(t('Resposta copiada!'))
  },
  again: null,
})
