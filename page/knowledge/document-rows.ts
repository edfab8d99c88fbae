import './documents.css'
import type { KnowledgeDocument } from '../../common/knowledge'
import { icon } from '../kernel/icon'
import { longList } from '../kernel/long-lists'
import { html } from '../kernel/markup'
import { dateText } from '../threads/thread'
import { sizeText } from './files'

/** When a document was added: the day, or for today the time, which tells versions apart. */
const added = (date: string) => {
  const [day, time] = dateText(Date.parse(date)).split(', ')
  return dateText().startsWith(day) ? time.slice(0, 5) : day
}

/** A document in a list: its name, and when it was added. */
export const aboutDocument = ({ name, size, date }: KnowledgeDocument) => html`
  ${icon('file-text')}<span class="cut">${name}</span>
  <small title=${sizeText(size)}>${added(date)}</small>`

/** A list of documents that scrolls by itself. There may be thousands. */
export const documentRows = (all: KnowledgeDocument[], row: (doc: KnowledgeDocument) => unknown) =>
  html`<div class="kb-docs scroller">${longList(all, 36, doc => html`<li class="soft kb-doc">${row(doc)}</li>`)}</div>`
