import type { KnowledgeDocument, KnowledgeStatus, UploadProgress } from '../../../common/knowledge'
import { onAccount } from '../../account/lifetime'
import { progressLine } from '../../chat/progress'
import { fixRequest } from '../../chat/request'
import { tell } from '../../kernel/dialog'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { accountState, state } from '../../kernel/state'
import { arrayBufferToBase64 } from '../../kernel/storage'
import { kbRemoveDoc } from '../../knowledge/actions'
import { problem } from '../../knowledge/base-view'
import { knownBase, loadBase } from '../../knowledge/bases'
import { ACCEPTED, refusalOf, sizeText } from '../../knowledge/files'
import { isLong, phaseOf } from '../../knowledge/phases'
import { projectById } from '../../knowledge/projects'
import { upload } from '../../knowledge/upload'
import { longRows } from '../company/long-table'
import { rowAction } from '../company/row-action'
import { attempt, refuseWhileLooking } from '../company/source'
import { akbOpenDoc } from './document'

/** A document on its way into a base. */
interface Arrival {
  projectId: string
  name: string
  began: number
  stop: AbortController
  progress?: UploadProgress
  isLong?: boolean
}

declare module '../../kernel/state' {
  interface State {
    /** The project whose documents the console shows; the first one until somebody chose. */
    consoleProject: string
    arrivals: Arrival[]
  }
}
accountState(() => ({ consoleProject: '', arrivals: [] }))
onAccount({
  name: 'console-documents',
  order: 60,
  end() {
    for (const { stop } of state.arrivals) stop.abort()
  },
})

/** The most that the service takes, in MB. */
const MOST = 12

/**
 * Colleagues share bases; what people keep for themselves is looked after in their settings. Whoever looks at the program as
 * somebody of another organisation would see their own here.
 */
export const sharesBases = () => shared().length > 0 && !state.viewAs

const shared = () => state.kbProjects.filter(({ isOwn }) => !isOwn)
const chosen = () => (projectById(state.consoleProject) ?? shared()[0]).id

export const adminKnowledgeManage = (projectId: string) => {
  state.consoleProject = projectId
  void loadBase({ scope: 'project', projectId })
  redraw(() => document.getElementById('akbSection')?.scrollIntoView({ behavior: 'smooth' }))
}

const addFile = async ({ currentTarget }: Event, added: () => unknown) => {
  const input = currentTarget as HTMLInputElement
  const file = input.files?.[0]
  // The same file can be picked again.
  input.value = ''
  if (!file) return
  const refusal = refusalOf(file, MOST)
  if (refusal) return tell(refusal)
  const projectId = chosen()
  const arrival: Arrival = { projectId, name: file.name, began: Date.now(), stop: new AbortController() }
  const { signal } = arrival.stop
  state.arrivals.push(arrival)
  redraw()
  const hear = (progress: UploadProgress) => {
    arrival.progress = progress
    arrival.isLong = isLong(progress) ?? arrival.isLong
    redraw()
  }
  const isDone = await attempt(async () => {
    try {
      refuseWhileLooking()
      const content = arrayBufferToBase64(await file.arrayBuffer())
      const mimeType = file.type || 'application/octet-stream'
      const body = { scope: 'project', projectId, filename: file.name, mimeType, content } as const
      await upload(body, fixRequest(null), { signal, tell: hear })
    } catch (error) {
      if (!signal.aborted) throw error
    } finally {
      state.arrivals = state.arrivals.filter(one => one !== arrival)
      redraw()
    }
  })
  if (!isDone || signal.aborted) return
  void loadBase({ scope: 'project', projectId })
  added()
}

const arrivalLine = (arrival: Arrival) => {
  const { name, stop, progress } = arrival
  const leave = () => stop.abort()
  return html`<li>
    <strong class="cut">${name}</strong>
    ${progressLine(
      { ...arrival, eta: progress?.etaSeg, ...phaseOf(progress) },
      progress?.fase === 'salvando'
        ? ''
        : html`<button class="icon" title="Parar" aria-label="${t('Parar')}: ${name}" @click=${leave}>${icon('x')}</button>`,
    )}
  </li>`
}

export const shortDate = (date?: string) => (date ? new Date(date).toLocaleDateString('pt-BR') : '—')

const documentRow = (projectId: string, doc: KnowledgeDocument) => {
  const { name, size, date, canChange } = doc
  const remove = () =>
    kbRemoveDoc(
      { scope: 'project', projectId },
      doc,
      t('Remover "{nome}" e o conhecimento extraído dele da base do projeto?', { nome: name }),
    )
  return html`<tr>
    <td><span class="named">${icon('file-text')}<span class="cut" title=${name}>${name}</span></span></td>
    <td class="number">${sizeText(size)}</td>
    <td class="number">${shortDate(date)}</td>
    <td class="acts">
      ${rowAction('eye', t('Ver .md'), name, () => akbOpenDoc(projectId, doc))}
      ${
        canChange
          ? html`${rowAction('pen', t('Editar .md'), name, () => akbOpenDoc(projectId, doc, true))}
            ${rowAction('trash-2', t('Remover da base'), name, remove, 'ends')}`
          : ''
      }
    </td>
  </tr>`
}

const documents = (projectId: string, { meta }: KnowledgeStatus) => html`<table class="console-table base-documents">
    <thead><tr><th>Anexo</th><th class="number">Tamanho</th><th class="number">Data</th><th class="acts">Ações</th></tr></thead>
    ${longRows(meta?.docs ?? [], doc => documentRow(projectId, doc))}
  </table>
  ${meta?.docs.length ? '' : html`<p class="console-empty">Nenhum documento nesta base ainda. Use "Adicionar arquivo".</p>`}`

/** The documents of one of the organisation's bases. `added` runs when there is a new one. */
export const organisationBase = (added: () => unknown) => {
  const projectId = chosen()
  const base = { scope: 'project', projectId } as const
  const { status, failure } = knownBase(base)
  const choose = ({ currentTarget }: Event) => {
    state.consoleProject = (currentTarget as HTMLSelectElement).value
    void loadBase({ scope: 'project', projectId: state.consoleProject })
  }
  return html`<section class="console-card organisation-base" id="akbSection">
    <h3>${icon('brain')}<span>Controle da Base de Conhecimento</span></h3>
    <p class="muted">Confira a análise (.md) e os anexos da base selecionada; adicione, edite ou remova documentos.</p>
    <div class="row">
      <select class="field" aria-label=${t('Base de Conhecimento')} @change=${choose}>
        ${shared().map(({ id, name }) => html`<option value=${id} .selected=${id === projectId}>${name}</option>`)}
      </select>
      <label class="btn">
        ${icon('plus')}<span>Adicionar arquivo</span>
        <input type="file" accept=${ACCEPTED} @change=${(event: Event) => addFile(event, added)} />
      </label>
      <button class="icon" title="Atualizar" aria-label="Atualizar" @click=${() => loadBase(base)}>${icon('refresh-cw')}</button>
    </div>
    <ul>${state.arrivals.filter(one => one.projectId === projectId).map(arrivalLine)}</ul>
    ${
      failure
        ? problem(t('Falha ao carregar: ') + failure, () => loadBase(base))
        : status
          ? documents(projectId, status)
          : html`<p class="console-wait">${icon('loader-circle', 'ic-spin')} <span>Carregando...</span></p>`
    }
  </section>`
}
