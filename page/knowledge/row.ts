import './documents.css'
import type { KnowledgeDocument } from '../../common/knowledge'
import { icon } from '../kernel/icon'
import { longList } from '../kernel/long-lists'
import { html } from '../kernel/markup'
import { dateText } from '../threads/thread'
import { sizeText } from './files'

/** Versions of one day are told apart by the time. */
const added = (date: string) => {
  const [day, time] = dateText(Date.parse(date)).split(', ')
  return dateText().startsWith(day) ? time.slice(0, 5) : day
}

/** What lists say of a document: its name, and when it was added. */
export const aboutDocument = ({ name, size, date }: KnowledgeDocument) => html`
  ${icon('file-text')}<span class="cut">${name}</span>
  <small title=${sizeText(size)}>${added(date)}</small>`

/** Thousands of documents, in a place of their own that scrolls. */
export const documentRows = (all: KnowledgeDocument[], row: (doc: KnowledgeDocument) => unknown) =>
  html`<div class="kb-docs scroller">${longList(all, 36, doc => html`<li class="soft kb-doc">${row(doc)}</li>`)}</div>`
