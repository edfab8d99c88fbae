import { insertFidFromChip } from '../documents/prompt-files'
import { sentFiles } from '../documents/sent-files'
import { icon, rowAction } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'
import { type PathRef, pathRefsOf, removePendingPathRef } from './references'

const pictureOf = ({ isDir }: PathRef) => icon(isDir ? 'folder-tree' : 'file-text')

const chip = (thread: Thread, ref: PathRef) => {
  const { label, path, fid } = ref
  return html`<div class="prompt-file">
    <button class="row" type="button" title=${t('{caminho} — clique para inserir o ID ({id})', { caminho: path, id: fid })} @click=${() => insertFidFromChip(fid)}>
      <span class="file-tile" style="--kind: var(--accent)">${pictureOf(ref)}</span>
      <span class="grow"><span class="cut">${label}</span><small class="cut">${fid}</small></span>
    </button>
    ${rowAction('x', t('Remover'), label, () => removePendingPathRef(thread, ref))}
  </div>`
}

/** The paths that will go with the next prompt. */
export const promptPaths = (thread: Thread) => {
  const refs = pathRefsOf(thread)
  return refs.length ? html`<div class="wraps prompt-files">${refs.map(ref => chip(thread, ref))}</div>` : nothing
}

/** A prompt with the paths that went with it. */
export const sentPaths = (message: ChatMessage) => {
  const tag = (ref: PathRef) =>
    html`<span class="chip" title=${ref.path}>${pictureOf(ref)}<span class="cut">${ref.label}</span></span>`
  const { attachedFiles, content } = message
  const body = attachedFiles ? sentFiles(message) : content ? html`<div>${content}</div>` : nothing
  // On one line, since the bubble shows white space as it is.
  return html`<div class="path-refs">${(message.pathRefs as PathRef[]).map(tag)}</div>${body}`
}
