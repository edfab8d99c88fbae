import './screen.css'
import { toggleTheme } from '../kernel/appearance'
import { choiceBar } from '../kernel/choices'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { screens, showScreen } from '../kernel/screen'
import { accountState, type State, state } from '../kernel/state'
import { presetChip } from './agent'
import { pluginsButton } from './agent/plugins-dialog'
import { codeEncerrar } from './close-project'
import { composer } from './composer'
import { codeMessages } from './conversation'
import { codeTelaEntradaHtml, codeTelaProntaHtml } from './entry'
import { projectFiles } from './files/tree-view'
import { codeEscolherPasta, codeMudarPasta } from './open'
import { knowledgePicker, modelPicker } from './pickers'
import { possibleLosses } from './possible-losses'
import { activeProject, type CodeProjectState, isBusy } from './project'
import { projectsList } from './projects-list'
import { codeNomeCurto, codePodarRecentes } from './recent-folders'
import { codeIniciarSessao } from './session'
import { statusOf } from './status'
import { foldersToKeep } from './stored-projects'
import { terminal, terminalButton } from './terminal/terminal'
import { coopButtons, suggestionsPanel } from './together/room'
import { watchedList } from './together/watch'
import { hasTrajectory, logButton, trajectory } from './trajectory'
import { trustChip } from './trust'
import { stopTurn } from './turn'
import { viewer, viewerButton } from './viewer'

declare module '../kernel/state' {
  interface State {
    /** What the middle column shows. Only our own engine has a trajectory. */
    codeView: 'chat' | 'trajectory'
  }
}
accountState(() => ({ codeView: 'chat' }))

const chat = (project: CodeProjectState) => {
  const isNew = (project.sessionId || project.suggestToHost) && !project.mensagens.length && !project.fila.length
  return isNew ? codeTelaProntaHtml(project) : codeMessages(project)
}

/** A folder's path. If there is little room, the part before the folder's own name is cut first. */
const folderName = (pasta: string) => {
  const name = codeNomeCurto(pasta)
  const at = pasta.lastIndexOf(name)
  return html`<span class="cut">${pasta.slice(0, at)}</span><b class="cut">${pasta.slice(at)}</b>`
}

const top = () => {
  const project = activeProject()
  return html`
    <h1>Código</h1>
    <small class="faint" id="codeVersaoLabel">${`v${window.velmoraDesktop?.version}`}</small>
    <button class="row soft minor pick folder" title="Escolher pasta" @click=${codeEscolherPasta}>
      ${icon('folder-open')}<span id="codeFolderLabel">${project ? folderName(project.pasta) : html`<b class="cut">nenhuma pasta escolhida</b>`}</span>
    </button>
    ${trustChip()}
    <span class="grow"></span>
    ${
      // On a colleague's project these are the colleague's choice.
      project?.suggestToHost ? nothing : [knowledgePicker(), modelPicker()]
    }
    <i class="rule"></i>
    ${
      project && isBusy(project)
        ? html`<button class="btn small" id="codeInterruptBtn" title="Parar" ?disabled=${project.phase === 'stopping'} @click=${() => stopTurn(project)}>
            ${icon('square')}<span>Parar</span>
          </button>`
        : nothing
    }
    ${coopButtons()} ${pluginsButton()} ${terminalButton()}
    ${iconButton(state.look.dark ? 'sun' : 'moon', t('Alternar tema'), toggleTheme)}
    <i class="rule"></i>
    ${
      project
        ? html`<button class="btn small quiet" id="codeEncerrarBtn" title="Encerrar" @click=${() => codeEncerrar(project)}>
          ${icon('power')}<span>Encerrar</span>
        </button>`
        : nothing
    }
    ${iconButton('x', t('Fechar'), () => showScreen('grid'))}`
}

const statusBar = (project: CodeProjectState) => {
  const { text: getText, tone = '', isFolderGone } = statusOf(project)
  const text = getText()
  const show = (view: State['codeView']) => {
    state.codeView = view
    redraw()
  }
  return html`<div class="row bar">
    ${hasTrajectory(project) ? choiceBar({ chat: t('Chat'), trajectory: t('Trajectory') }, state.codeView, show) : nothing}
    ${presetChip()}
    <span class="status cut ${tone}" id="codeStatus" title=${text}>${text}</span>
    ${
      project.sessionId || project.suggestToHost || tone === 'carregando' || tone === 'aviso'
        ? nothing
        : isFolderGone
          ? html`<button class="btn small" @click=${() => codeMudarPasta(project)}>Escolher de novo</button>`
          : html`<button class="btn small" @click=${() => codeIniciarSessao(project)}>Tentar novamente</button>`
    }
    ${logButton(project)} ${viewerButton(project)}
  </div>`
}

const main = () => {
  const project = activeProject()
  // A project without a session and without content still shows the entry.
  if (!project || (!project.sessionId && !project.suggestToHost && !possibleLosses(project).length)) {
    return html`<div class="code-room">
      <section class="grow work">${codeTelaEntradaHtml(statusOf(project))} ${terminal()} ${suggestionsPanel()}</section>
    </div>`
  }
  return html`<div class="code-room">
    <section class="grow work conversation">
      ${statusBar(project)} ${state.codeView === 'trajectory' && hasTrajectory(project) ? trajectory(project) : chat(project)}
      ${terminal()} ${suggestionsPanel()} ${composer(project)}
    </section>
    ${viewer(project)}
  </div>`
}

screens.add({
  name: 'code',
  look: 'coding',
  isCornerHidden: true,
  side: () => [watchedList(), projectsList(), projectFiles()],
  top,
  main,
  enter: () => void foldersToKeep().then(codePodarRecentes),
  // Next time, the screen opens with the person's own projects.
  leave() {
    state.codeAssistido = null
  },
})
