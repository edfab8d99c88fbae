import './settings.css'
import type { KnowledgeProject } from '../../common/knowledge'
import { type IconName, icon, rowAction, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { state } from '../kernel/state'
import { getCurrentProvider } from '../models/providers'
import { settingsTabs } from '../settings/dialog'
import { failureLine } from './base-view'
import { clearBase, deleteBase, knowledgeCreateBase, renameBase } from './project-actions'
import { loadProjects } from './projects'

const row = ({ id, name }: KnowledgeProject) => {
  const action = (symbol: IconName, label: string, act: (id: string) => unknown) =>
    rowAction(symbol, label, name, () => act(id))
  return html`<li class="row">
    ${icon('folder')}<span class="grow cut" title=${name}>${name}</span>
    ${action('pen', t('Renomear'), renameBase)} ${action('eraser', t('Limpar base'), clearBase)}
    ${action('trash-2', t('Apagar projeto'), deleteBase)}
  </li>`
}

const ownProjects = () => state.kbProjects.filter(({ isOwn }) => isOwn)

// Only for a person's own projects. An organisation's are managed in the console, and its members create no others.
settingsTabs.add({
  name: 'conhecimento',
  label: 'Base de Conhecimento',
  order: 70,
  icon: 'brain',
  when: () => getCurrentProvider()?.provider !== 'local' && (state.kbScope === 'user' || ownProjects().length > 0),
  onShow: () => void loadProjects(),
  view: () => html`
    <h3>Meus projetos de conhecimento</h3>
    <p>
      Organize sua base pessoal em projetos. Os documentos entram pelo painel de arquivos do chat: ao anexar um arquivo, escolha enviar para a base do projeto.
    </p>
    ${state.kbFailure ? failureLine(t('Erro: ') + state.kbFailure, loadProjects) : nothing}
    ${
      ownProjects().length
        ? html`<ul class="kb-projects">${ownProjects().map(row)}</ul>`
        : html`<p class="faint">Nenhum projeto ainda. Crie o primeiro para organizar sua base pessoal.</p>`
    }
    <div class="row kb-new">
      ${
        state.kbScope === 'user'
          ? wordButton(
              t('Novo projeto de conhecimento'),
              () => knowledgeCreateBase(t('Nome do novo projeto:')),
              '',
              'plus',
            )
          : nothing
      }
      ${wordButton(t('Atualizar'), loadProjects, '', 'refresh-cw')}
    </div>`,
})
