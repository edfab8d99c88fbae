import type { PublicMessage } from '../../common/publishing'
import { partirFences } from '../content/fences'
import { type ChatMessage, hasFailed, storedForm } from '../threads/message'
import type { Thread } from '../threads/thread'

/** A card's text, since its HTML isn't published. */
const textOf = (markup: string) =>
  [...new DOMParser().parseFromString(markup, 'text/html').body.children]
    .map(part => part.textContent.trim())
    .filter(Boolean)
    .join('\n\n')

/** Adds the failure below an incomplete answer, and closes a code block that was left open. */
const withRemark = (content: string, failure?: string) => {
  if (!failure) return content
  const remark = `\n\n*${failure}*`
  const isOpen = partirFences(content + remark).at(-1)?.type === 'code'
  return `${content}${isOpen ? '\n```' : ''}${remark}`
}

/** Whether readers of a public link get a message. */
export const isPublic = (message: ChatMessage) =>
  ['user', 'ai'].includes(message.role) &&
  !message.inactive &&
  !message.isWorkspaceContext &&
  !message.isWorkspaceNotice &&
  !message.isCofreBlock &&
  !hasFailed(message)

/**
 * The messages that readers of a public link get: no hidden or failed ones, and neither files that were read for the model nor the
 * program's notices about their folder. The first thread's greeting is left out, since it repeats what the person told about
 * themselves.
 */
export const publicMessages = (thread: Thread): PublicMessage[] =>
  thread.messages
    .map(storedForm)
    .filter(message => isPublic(message) && !(thread.onbSeed && message.greeting))
    .map(({ role, isHtml, estrutura, attachedFiles = [], content = '', failure }) => ({
      role: role as PublicMessage['role'],
      content:
        isHtml && !estrutura
          ? textOf(content)
          : [attachedFiles.map(({ name }) => name).join(', '), withRemark(content, failure)]
              .filter(Boolean)
              .join('\n\n')
              // This line only tells models where a plan begins.
              .replace(/^== ESTRUTURA ==\n/m, ''),
    }))
    .filter(({ content }) => content.trim())
