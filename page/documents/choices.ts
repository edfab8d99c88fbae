import { openDialog } from '../kernel/dialog'
import { type IconName, icon, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { longList } from '../kernel/long-lists'
import { html, nothing } from '../kernel/markup'
import { services } from '../kernel/services'
import { dateOf, listedThreads } from '../threads/cards'
import { loadThread } from '../threads/load'
import { continueThread, makeThread } from '../threads/open'
import { addThread } from '../threads/store'
import { activeThread, type Thread } from '../threads/thread'
import { addFiles } from './adding'
import { analyseFiles, copyFilesToChat, keepFiles } from './analysis'
import { stage } from './staged'

const namesOf = (files: File[]) => files.map(({ name }) => name).join(', ')

/**
 * Adds documents to the knowledge base that the person chooses, and has other files analysed in the chat. The person can also
 * choose the chat for all of them. If the person cancels, all are only stored.
 */
export const analyseForBase = async (thread: Thread, ids: string[], files: File[]) => {
  const remaining = await services.knowledge!.analyseAddedFiles(thread, ids, files)
  if (!remaining) keepFiles(thread, ids)
  else if (remaining.length) await analyseFiles(thread, remaining)
}

/** What to do with files that were just added to a thread under these `fid`s. */
type FileAction = (thread: Thread, ids: string[], files: File[]) => unknown

/** Asks what to do with new files for the open thread. If the person cancels, none is added. */
export const chooseAction = (files: File[]) => {
  const thread = activeThread()
  if (!files.length) return
  if (!thread) return chooseThread(files)
  const choice = (name: IconName, label: string, act: FileAction, isDefault = false, hint = '') => {
    const run = () => {
      close()
      void act(thread, addFiles(thread, files), files)
    }
    return html`<button class="btn" type="button" ?autofocus=${isDefault} @click=${run}>
      ${icon(name)}<span>${label}${hint && html`<small>${hint}</small>`}</span>
    </button>`
  }
  const inRoom = services.coop?.isInRoom(thread)
  const close = openDialog({
    title: t('O que fazer com o(s) arquivo(s)?'),
    look: 'file-choices',
    body: () => html`<p class="muted cut" title=${namesOf(files)}>${namesOf(files)}</p>
      ${choice('sparkles', t('Analisar com IA'), analyseFiles, true)}
      ${
        services.knowledge ? choice('brain', t('Analisar e enviar para base de conhecimento'), analyseForBase) : nothing
      }
      ${choice('copy', t('Copiar conteúdo (extrair texto)'), copyFilesToChat, false, inRoom ? t('Todos na sala leem o texto inteiro.') : '')}
      ${choice('save', t('Apenas guardar (sem analisar)'), keepFiles)}`,
  })
}

/** Opens a thread, with these files added to its next prompt. */
const openWith = (thread: Thread, files: File[]) => {
  continueThread(thread.id)
  stage(thread, addFiles(thread, files))
}

/** Asks which thread the files are for. */
export const chooseThread = (files: File[]) => {
  if (!files.length) return
  const createThread = () => {
    close()
    const thread = makeThread({ title: t('Nova Thread (com arquivos)') })
    addThread(thread)
    openWith(thread, files)
  }
  const pick = async (id: number) => {
    close()
    const thread = await loadThread(id)
    if (thread) openWith(thread, files)
  }
  const threads = listedThreads()
    .filter(({ archived }) => !archived)
    .sort((a, b) => (dateOf(b) || 0) - (dateOf(a) || 0))
  const close = openDialog({
    title: t('Arquivos recebidos'),
    look: 'file-choices',
    body: () => html`<p class="muted">O que deseja fazer com os arquivos arrastados?</p>
      <button class="btn go" type="button" autofocus @click=${createThread}>
        ${icon('plus')}Criar nova thread com esses arquivos
      </button>
      ${
        threads.length
          ? html`<h3>Adicionar a uma thread existente:</h3>
              <div>${longList(
                threads,
                44,
                ({ id, title }) => html`<li>
                <button class="btn quiet" type="button" @click=${() => pick(id)}><span class="cut">${title}</span></button>
              </li>`,
              )}</div>`
          : nothing
      }`,
    footer: () => wordButton(t('Cancelar'), () => close()),
  })
}
