import type { PublicMessage } from '../../common/publishing'
import { type ChatMessage, hasFailed, storedForm } from '../threads/message'
import type { Thread } from '../threads/thread'

/** A card as text: strangers get no markup. */
const textOf = (markup: string) =>
  [...new DOMParser().parseFromString(markup, 'text/html').body.children]
    .map(part => part.textContent.trim())
    .filter(Boolean)
    .join('\n\n')

const isPublic = (message: ChatMessage) =>
  ['user', 'ai'].includes(message.role) &&
  !message.inactive &&
  !message.isWorkspaceContext &&
  !message.isCofreBlock &&
  !hasFailed(message)

/** What strangers may read of a thread: what was said and still stands, and nothing that only the program needed. */
export const publicMessages = (thread: Thread): PublicMessage[] =>
  thread.messages
    .map(storedForm)
    .filter(isPublic)
    .map(({ role, isHtml, estrutura, attachedFiles = [], content = '' }) => ({
      role: role as PublicMessage['role'],
      content:
        isHtml && !estrutura
          ? textOf(content)
          : [attachedFiles.map(({ name }) => name).join(', '), content].filter(Boolean).join('\n\n'),
    }))
    .filter(({ content }) => content.trim())
