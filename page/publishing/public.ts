import type { PublicMessage } from '../../common/publishing'
import { partirFences } from '../content/fences'
import { type ChatMessage, hasFailed, storedForm } from '../threads/message'
import type { Thread } from '../threads/thread'

/** A card as text: strangers get no markup. */
const textOf = (markup: string) =>
  [...new DOMParser().parseFromString(markup, 'text/html').body.children]
    .map(part => part.textContent.trim())
    .filter(Boolean)
    .join('\n\n')

/** An answer that isn't whole says so below its words, also where they end inside of code. */
const withRemark = (content: string, failure?: string) => {
  if (!failure) return content
  const remark = `\n\n*${failure}*`
  const isOpen = partirFences(content + remark).at(-1)?.type === 'code'
  return `${content}${isOpen ? '\n```' : ''}${remark}`
}

const isPublic = (message: ChatMessage) =>
  ['user', 'ai'].includes(message.role) &&
  !message.inactive &&
  !message.isWorkspaceContext &&
  !message.isCofreBlock &&
  !hasFailed(message)

/**
 * What strangers may read of a thread: what was said and still stands, and nothing that only the program needed. The first
 * thread's greeting repeats what the person told about themselves.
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
              // Only models need to be told where a plan begins.
              .replace(/^== ESTRUTURA ==\n/m, ''),
    }))
    .filter(({ content }) => content.trim())
