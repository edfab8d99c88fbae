import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { processAIContent } from '../content/content'
import { html } from '../kernel/markup'
import { type ChatMessage, newAnswer } from '../threads/message'
import type { KnownText } from './known-text'

/**
 * A message in the conversation about something that the program did in the folder. It answers no prompt, and never goes to a
 * room.
 */
export const notice = (content: string, knownText?: KnownText) =>
  newAnswer({ content, isWorkspaceNotice: true, ...(knownText && { knownText }) })

export const noticeKind = {
  name: 'workspace',
  draws: ({ isWorkspaceNotice }: ChatMessage) => !!isWorkspaceNotice,
  view: ({ content }: ChatMessage) => html`<div class="prose">${unsafeHTML(processAIContent(content))}</div>`,
  again: null,
}
