import './files.css'
import { repeat } from 'lit-html/directives/repeat.js'
import { promptField } from '../chat/prompt'
import { type IconName, icon, iconButton, rowAction } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { coopToast } from '../kernel/toast'
import type { Thread, ThreadAttachment } from '../threads/thread'
import { lookOf } from './files'
import { chooseFiles, receberArquivosNaBarra } from './intake'
import { progressOf } from './reading'
import { stagedFiles, unstage } from './staged'

/** A file's icon, in the colour of its type. */
export const fileTile = (file: { name: string; type?: string }, name: IconName = lookOf(file).icon, look = '') =>
  html`<span class="file-tile" style="--kind: ${lookOf(file).color}">${icon(name, look)}</span>`

/** Says how much of a file is read. */
export const readingText = ({ fid }: ThreadAttachment) => {
  const done = progressOf(fid)
  return done ? `${t('lendo...')} ${Math.floor(done * 100)}%` : t('lendo...')
}

/** Inserts a file's id at the cursor of the prompt box. */
export const insertFidFromChip = (fid = '') => {
  const field = promptField()
  if (!field) return
  field.setRangeText(`${fid} `, field.selectionStart, field.selectionEnd, 'end')
  field.dispatchEvent(new Event('input', { bubbles: true }))
  field.focus()
  coopToast(t('ID {id} inserido no prompt.', { id: fid }))
}

const chip = (thread: Thread) => (file: ThreadAttachment) => {
  const { name, fid, extracting, extractError } = file
  const hint = extractError ? t(extractError) : t('Clique para inserir o ID ({id}) no prompt', { id: fid ?? '—' })
  return html`<div class="prompt-file ${extractError ? 'bad' : ''}">
    <button class="row" type="button" title=${hint} @click=${() => insertFidFromChip(fid)}>
      ${extracting ? fileTile(file, 'loader-circle', 'ic-spin') : fileTile(file, extractError ? 'circle-alert' : undefined)}
      <span class="grow"><span class="cut">${name}</span><small class="cut">${
        extracting ? readingText(file) : extractError ? t(extractError) : fid
      }</small></span>
    </button>
    ${rowAction('x', t('Remover'), name, () => unstage(thread, fid))}
  </div>`
}

export const promptFiles = (thread: Thread) => {
  const files = stagedFiles(thread)
  if (!files.length) return nothing
  return html`<div class="wraps prompt-files">${repeat(files, ({ fid }) => fid, chip(thread))}</div>`
}

export const addButton = () =>
  iconButton('paperclip', t('Adicionar arquivo'), async () => receberArquivosNaBarra(await chooseFiles()), {
    look: 'add-file',
  })
