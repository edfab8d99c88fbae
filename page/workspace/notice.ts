import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { processAIContent } from '../content/content'
import { now } from '../kernel/clock'
import { html } from '../kernel/markup'
import { type ChatMessage, newMessage } from '../threads/message'
import type { KnownText } from './known'

/** Something that the program did in the folder, told in the conversation. It answers no prompt. */
export const notice = (content: string, knownText?: KnownText) =>
  newMessage({ role: 'ai', content, isWorkspaceNotice: true, ts: now(), ...(knownText && { knownText }) })

export const noticeKind = {
  name: 'workspace',
  draws: ({ isWorkspaceNotice }: ChatMessage) => !!isWorkspaceNotice,
  view: ({ content }: ChatMessage) => html`<div class="prose">${unsafeHTML(processAIContent(content))}</div>`,
  again: null,
}
