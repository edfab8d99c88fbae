import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { longList } from '../../kernel/long-lists'
import { html, nothing } from '../../kernel/markup'
import { tabName } from '../files/file-view'
import { codeIconeArquivo } from '../files/icons'
import { codeAbrirArquivo } from '../files/open'
import type { ToolLine } from '../message'
import type { CodeProjectState } from '../project'
import { fixedTabs, showTab } from '../viewer'
import { changedFiles, HEIGHT } from './changes-tab'

const STATES = { rodando: 'loader-circle', feito: 'circle-check', falhou: 'circle-x' }

/** A line that opens a file, where it names one. */
const item = (project: CodeProjectState, look: string, path: string | null, says: unknown) =>
  path && !project.suggest
    ? html`<li><button class="row soft item ${look}" title=${path} @click=${() => codeAbrirArquivo(project, path)}>${says}</button></li>`
    : html`<li><div class="row item ${look}">${says}</div></li>`

const step = (project: CodeProjectState, { estado, acao, alvo, arquivo }: ToolLine) =>
  item(
    project,
    estado,
    arquivo,
    html`${icon(STATES[estado], estado === 'rodando' ? 'ic-spin' : '')}<span class="cut"><b>${t(acao)}</b> ${alvo}</span>`,
  )

const codeRenderResumo = (project: CodeProjectState) => {
  const { mensagens, gitArquivos: changed } = project
  const steps = mensagens.filter((one): one is ToolLine => one.tipo === 'ferramenta')
  // What was refused or went wrong may never have been there.
  const files = [...new Set(steps.flatMap(({ arquivo, estado }) => (estado === 'feito' && arquivo) || []))]
  return html`<div class="minor list scroller">
    <h3 class="fine">Progresso</h3>
    ${steps.length ? longList(steps, HEIGHT, one => step(project, one)) : html`<p>O agente ainda não trabalhou nesta sessão.</p>`}
    ${
      changed
        ? html`<h3 class="fine">${t('Arquivos alterados · {n}', { n: changed.length })}</h3>
            ${changed.length ? changedFiles(project, changed) : html`<p>Nenhuma alteração pendente.</p>`}
            <button class="row soft item" @click=${() => showTab(project, 'alteracoes')}>${icon('file-diff')}<span>Ver todas as alterações</span></button>`
        : nothing
    }
    <h3 class="fine">Arquivos da sessão</h3>
    ${
      files.length
        ? longList(files, HEIGHT, path =>
            item(project, '', path, html`${icon(codeIconeArquivo(path))}<span class="cut">${path}</span>`),
          )
        : html`<p>Nenhum arquivo aberto pelo agente ainda.</p>`
    }
  </div>`
}

fixedTabs.add({
  name: 'summary',
  order: 10,
  tab: project => ({
    id: 'resumo',
    icon: 'list-checks',
    label: t('Resumo'),
    title: t('Resumo'),
    head: () => tabName(t('Resumo da sessão')),
    view: () => codeRenderResumo(project),
  }),
})
