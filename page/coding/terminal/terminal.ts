import { COMMAND_RUNS, type TerminalChunk, type TerminalEnd } from '../../../common/desktop'
import { parseJson } from '../../../common/json'
import './terminal.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { announce } from '../../kernel/announce'
import { bound } from '../../kernel/fields'
import { focusUnlessTyping } from '../../kernel/focus'
import { icon, iconButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { tabValue } from '../../kernel/local-storage'
import { longText } from '../../kernel/long-text'
import { html, nothing, redraw } from '../../kernel/markup'
import { ownState, state } from '../../kernel/state'
import { errorText } from '../engine'
import { activeProject } from '../project'
import { filesChange, projectCloses } from '../project-events'
import { codeNomeCurto, projectName } from '../recent-folders'
import { newRecentList } from '../recent-list'
import { codeTermEscrever, lineGroups, type Piece } from './output'

/** Whether the terminal is open, kept over a reload. */
const open = tabValue('vx_code_term')
/** What was being typed and what is queued, kept over a reload as JSON, with the account that it belongs to. */
const savedInput = tabValue('vx_code_term_escrito')

/** The terminal runs one command at a time, in the folder of the selected project. */
const term = ownState('codeTerm', () => ({
  isOpen: !!open.get(),
  /** The output of each folder, by its path. The output under an empty path shows while no project is selected. */
  saidas: new Map<string, Piece[]>(),
  /** The text in the command line, and its place in the history; -1 if it isn't from there. */
  comando: '',
  historico: -1,
  rodando: false,
  /** The folder of the latest command. */
  pasta: '',
  /** Commands that run after the current one, in the same folder. */
  fila: [] as string[],
}))

const { termRun, termStop, termSaid, termForget, onTermData, onTermEnd } = window.velmoraCode!

const outputArea = () => document.getElementById('codeTermSaida')
const field = () => document.getElementById('codeTermInput')

const shownFolder = () => activeProject()?.pasta ?? ''
const outputOf = (pasta: string) => term.saidas.get(pasta) ?? []

/** Appends to a folder's output. It scrolls along unless the person has scrolled up. */
const write = (pasta: string, texto: string, canal: Piece['canal']) => {
  const area = outputArea()
  const isAtEnd = !area || area.scrollHeight - area.scrollTop - area.clientHeight < 40
  const pieces = outputOf(pasta)
  codeTermEscrever(pieces, texto, canal)
  term.saidas.set(pasta, pieces)
  redraw(() => isAtEnd && pasta === shownFolder() && outputArea()?.scrollTo(0, Number.MAX_SAFE_INTEGER))
}

const BACKGROUND_ENDED =
  'O que ficou rodando em segundo plano foi encerrado com o comando. Para manter um servidor no ar, rode-o sem "&".'

const exitText = (codigo: number) =>
  codigo === 0 ? t('concluído') : codigo === -2 ? t('interrompido') : t('saiu com código {codigo}', { codigo })

/** Shows the output or the end of a command, which may have been started before a reload. */
const showOutput = (event: TerminalChunk | TerminalEnd) => {
  const { pasta } = event
  Object.assign(term, { rodando: 'texto' in event, pasta })
  if ('texto' in event) return write(pasta, event.texto, event.canal)
  const { codigo, hadLeft } = event
  const isAtStart = outputOf(pasta).at(-1)?.texto.endsWith('\n')
  write(pasta, `${isAtStart ? '' : '\n'}[${exitText(codigo)}]\n`, codigo === 0 ? 'fim' : 'erro')
  if (hadLeft) write(pasta, `[${t(BACKGROUND_ENDED)}]\n`, 'erro')
}
onTermData(showOutput)

/** Runs the next queued command. The queue is dropped if the person stopped the command before it. */
const runNext = ({ pasta, codigo }: TerminalEnd) => {
  const [next, ...waiting] = codigo === -2 ? [] : term.fila
  term.fila = waiting
  if (next) void run(next, pasta)
}

// `outputs` has all output so far, including what has arrived since the request.
void termSaid().then(outputs => {
  term.saidas.clear()
  outputs.forEach(showOutput)
  const { userId, ...saved } = parseJson<{ userId: unknown }>(savedInput.get()) ?? {}
  // Otherwise the queue could run again after another reload.
  savedInput.set('')
  if (userId === state.currentUser?.userId) Object.assign(term, saved)
  // The command that the queue waits for may have ended during the reload.
  const last = outputs.at(-1)
  if (last && 'codigo' in last) runNext(last)
  redraw()
  // Not earlier: a page that is left before this would overwrite the kept text with an empty one.
  addEventListener('pagehide', () => {
    const { comando, fila } = term
    savedInput.set(JSON.stringify({ userId: state.currentUser?.userId, comando, fila }))
  })
})

onTermEnd(end => {
  showOutput(end)
  const { pasta, codigo } = end
  announce(`Terminal: ${exitText(codigo)}`)
  // The Stop button has gone, and may have had the focus.
  redraw(() => document.activeElement === document.body && focusUnlessTyping(field()))
  runNext(end)
  const project = state.codeProjetos.get(pasta)
  if (project) filesChange.tell(project)
})

/** The commands that were run on this device. */
const commandHistory = newRecentList('vx_code_term_hist', 50)

const run = async (command: string, pasta: string) => {
  Object.assign(term, { rodando: true, pasta })
  write(pasta, `$ ${command}\n`, 'cmd')
  try {
    await termRun(command, pasta)
  } catch (error) {
    term.rodando = (error as Error).message === COMMAND_RUNS
    write(pasta, `[${errorText(error as Error)}]\n`, 'erro')
  }
}

/** Runs the typed command, or queues it while another one is running. */
const codeTermRodar = () => {
  const command = term.comando.trim()
  if (!command) return
  commandHistory.add(command)
  Object.assign(term, { comando: '', historico: -1 })
  if (!term.rodando) return void run(command, shownFolder())
  term.fila.push(command)
  redraw()
}

/** Ctrl+C stops the command, unless there is selected text to copy. */
const codeTermCtrlC = ({ ctrlKey, key }: KeyboardEvent) => {
  if (ctrlKey && key === 'c' && !`${getSelection()}`) void termStop()
}

const codeTermKey = (event: KeyboardEvent) => {
  const { key } = event
  if (event.isComposing) return
  const history = commandHistory.all()
  if (key === 'Enter') codeTermRodar()
  else if ((key === 'ArrowUp' || key === 'ArrowDown') && history.length) {
    term.historico = Math.max(-1, Math.min(history.length - 1, term.historico + (key === 'ArrowUp' ? 1 : -1)))
    term.comando = history[term.historico] ?? ''
    redraw()
  } else return
  event.preventDefault()
}

const codeAlternarTerminal = () => {
  term.isOpen = !term.isOpen
  open.set(term.isOpen ? 'open' : '')
  redraw(() => field()?.focus())
}

const forget = (pasta: string) => {
  term.saidas.delete(pasta)
  void termForget(pasta)
}

const codeTermLimpar = () => {
  forget(shownFolder())
  redraw(() => field()?.focus())
}

/** Scrolls an output to its end when it is first drawn. */
const scrollToEnd = (area?: Element) => area && redraw(() => area.scrollTo(0, Number.MAX_SAFE_INTEGER))

/** A group of lines. `--lines` gives it a height, so that the browser can leave it out while it is out of sight. */
const lines = (pieces: Piece[]) => {
  const count = pieces.reduce((sum, { texto }) => sum + texto.split('\n').length - 1, 0)
  return html`<div style="--lines: ${count}">${pieces.map(({ canal, texto }) => html`<span class=${canal}>${longText(texto)}</span>`)}</div>`
}

const panel = () => {
  const { rodando, pasta, fila } = term
  const folder = shownFolder()
  const isElsewhere = rodando && pasta !== folder
  return html`<section class="terminal" aria-label="Terminal" @keydown=${codeTermCtrlC}>
    <header class="row">
      ${icon('square-terminal')}<span>Terminal</span>
      <span class="cut grow" id="codeTermCwd">${folder ? codeNomeCurto(folder) : t('sem pasta aberta')}</span>
      ${
        rodando
          ? html`<button class="btn small" id="codeTermParar" @click=${() => termStop()}>${icon('square')}<span>Parar</span></button>`
          : nothing
      }
      ${iconButton('eraser', t('Limpar saída'), codeTermLimpar)} ${iconButton('x', t('Fechar terminal'), codeAlternarTerminal)}
    </header>
    ${keyed(
      folder,
      html`<pre id="codeTermSaida" tabindex="0" ${ref(scrollToEnd)}>${repeat(lineGroups(outputOf(folder)), ([first]) => first, lines)}</pre>`,
    )}
    <label>
      <span>$</span>
      <input
        id="codeTermInput"
        autocomplete="off"
        autocapitalize="off"
        spellcheck="false"
        placeholder=${
          isElsewhere
            ? t('Um comando ainda roda em {projeto}.', { projeto: projectName(pasta) })
            : fila.length
              ? t('{n} na fila', { n: fila.length })
              : 'npm install, git status, npm test…'
        }
        aria-label="Terminal"
        ?disabled=${isElsewhere}
        ${bound(term, 'comando')}
        @keydown=${codeTermKey}
      />
    </label>
  </section>`
}

/** Whether the selected project is on this computer, not on a colleague's. */
const isOwnProject = () => !activeProject()?.suggestToHost

export const terminal = () => (term.isOpen && isOwnProject() ? panel() : nothing)

export const terminalButton = () => {
  const { isOpen } = term
  if (!isOwnProject()) return nothing
  const look = isOpen ? 'on' : ''
  return iconButton('square-terminal', t('Terminal desta pasta'), codeAlternarTerminal, { look, pressed: isOpen })
}

projectCloses.on(({ pasta }) => {
  forget(pasta)
  if (term.rodando && term.pasta === pasta) void termStop()
})
