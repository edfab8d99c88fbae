import './screen.css'
import { toggleTheme } from '../kernel/appearance'
import { choiceBar } from '../kernel/choices'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { screens, showScreen } from '../kernel/screen'
import { accountState, state } from '../kernel/state'
import { pieces } from '../kernel/table'
import { composer } from './composer'
import { codeMessages } from './conversation'
import { codeEncerrar } from './end'
import { codeTelaEntradaHtml, codeTelaProntaHtml } from './entry'
import { holdingsOf } from './holdings'
import { codeEscolherPasta, codeMudarPasta } from './open'
import { codePlaces, projectViews } from './places'
import { activeProject, type CodeProjectState, isBusy } from './project'
import { codeNomeCurto } from './recents'
import { codeIniciarSessao } from './session'
import { statusOf } from './status'
import { stopTurn } from './turn'
import { viewer } from './viewer'

declare module '../kernel/state' {
  interface State {
    /** What the middle column shows, by its name among `projectViews`. */
    codeView: string
  }
}
accountState(() => ({ codeView: 'chat' }))

codePlaces.tools.add({
  name: 'dark',
  order: 90,
  view: () => iconButton(state.look.dark ? 'sun' : 'moon', t('Alternar tema'), toggleTheme),
})

projectViews.add({
  name: 'chat',
  icon: 'message-square',
  label: 'Chat',
  view() {
    const project = activeProject()!
    const isNew = (project.sessionId || project.suggest) && !project.mensagens.length && !project.fila.length
    return isNew ? codeTelaProntaHtml(project) : codeMessages(project)
  },
})

/** Its own name stays in sight, wherever it lies. */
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
    ${pieces(codePlaces.marks)}
    <span class="grow"></span>
    ${
      // A colleague chooses for themselves.
      project?.suggest ? nothing : pieces(codePlaces.picks)
    }
    <i class="rule"></i>
    ${
      project && isBusy(project)
        ? html`<button class="btn small" id="codeInterruptBtn" title="Parar" ?disabled=${project.phase === 'stopping'} @click=${() => stopTurn(project)}>
            ${icon('square')}<span>Parar</span>
          </button>`
        : nothing
    }
    ${pieces(codePlaces.tools)}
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

const currentView = () => {
  const there = projectViews.rows.filter(({ when }) => when?.() ?? true)
  return { there, shown: there.find(({ name }) => name === state.codeView) ?? there[0] }
}

const bar = (project: CodeProjectState) => {
  const { there, shown } = currentView()
  const { text: say, tone = '', isGone } = statusOf(project)
  const text = say()
  const views = Object.fromEntries(there.map(one => [one.name, html`${icon(one.icon)}<span>${t(one.label)}</span>`]))
  const show = (name: string) => {
    state.codeView = name
    redraw()
  }
  return html`<div class="row bar">
    ${there.length > 1 ? choiceBar(views, shown.name, show) : nothing}
    ${pieces(codePlaces.bar)}
    <span class="status cut ${tone}" id="codeStatus" title=${text}>${text}</span>
    ${
      project.sessionId || project.suggest || tone === 'carregando' || tone === 'aviso'
        ? nothing
        : isGone
          ? html`<button class="btn small" @click=${() => codeMudarPasta(project)}>Escolher de novo</button>`
          : html`<button class="btn small" @click=${() => codeIniciarSessao(project)}>Tentar novamente</button>`
    }
    ${pieces(codePlaces.barEnd)}
  </div>`
}

const main = () => {
  const project = activeProject()
  // One that never began is still at the entry.
  if (!project || (!project.sessionId && !project.suggest && !holdingsOf(project).length)) {
    return html`<div class="code-room">
      <section class="grow work">${codeTelaEntradaHtml(statusOf(project))} ${pieces(codePlaces.panels)}</section>
    </div>`
  }
  return html`<div class="code-room">
    <section class="grow work conversation">
      ${bar(project)} ${currentView().shown.view()} ${pieces(codePlaces.panels)} ${composer(project)}
    </section>
    ${viewer(project)}
  </div>`
}

screens.add({
  name: 'code',
  look: 'coding',
  isWhole: true,
  side: () => pieces(codePlaces.side),
  top,
  main,
  // Whoever comes back begins with their own.
  leave() {
    state.codeAssistido = null
  },
})
