import { COMMAND_RUNS, type TerminalChunk, type TerminalEnd } from '../../../common/desktop'
import { parsed } from '../../../common/json'
import './terminal.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { announce } from '../../kernel/announce'
import { bound } from '../../kernel/fields'
import { leadFocus } from '../../kernel/focus'
import { icon, iconButton } from '../../kernel/icon'
import { inTab } from '../../kernel/kept'
import { t } from '../../kernel/language'
import { longText } from '../../kernel/long-text'
import { html, nothing, redraw } from '../../kernel/markup'
import { ownState, state } from '../../kernel/state'
import { saidBy } from '../engine'
import { latest } from '../latest'
import { filesChange, projectEnds } from '../moments'
import { activeProject } from '../project'
import { codeNomeCurto, projectName } from '../recents'
import { codeTermEscrever, inLines, type Piece } from './output'

/** A reload closes nothing. */
const open = inTab('vx_code_term')
/** What a reload finds written there, as JSON: whose it is, what was being typed, and what waits. */
const written = inTab('vx_code_term_escrito')

/** Runs one command at a time, in the folder of the project that shows. */
const term = ownState('codeTerm', () => ({
  isOpen: !!open.get(),
  /** By the folders in which it came; an empty one while no project is open. */
  saidas: new Map<string, Piece[]>(),
  /** What is being typed, and which older command stands there; -1 for none. */
  comando: '',
  historico: -1,
  rodando: false,
  /** Where the last command was run. */
  pasta: '',
  /** What was typed meanwhile and runs after it, in the same folder. */
  fila: [] as string[],
}))

const { termRun, termStop, termSaid, termForget, onTermData, onTermEnd } = window.velmoraCode!

const output = () => document.getElementById('codeTermSaida')
const field = () => document.getElementById('codeTermInput')

const shownFolder = () => activeProject()?.pasta ?? ''
const outputOf = (pasta: string) => term.saidas.get(pasta) ?? []

/** Adds to what a folder's commands have said. Whoever reads further up stays there. */
const write = (pasta: string, texto: string, canal: Piece['canal']) => {
  const area = output()
  const isAtEnd = !area || area.scrollHeight - area.scrollTop - area.clientHeight < 40
  const pieces = outputOf(pasta)
  codeTermEscrever(pieces, texto, canal)
  term.saidas.set(pasta, pieces)
  redraw(() => isAtEnd && pasta === shownFolder() && output()?.scrollTo(0, Number.MAX_SAFE_INTEGER))
}

const LEFT =
  'O que ficou rodando em segundo plano foi encerrado com o comando. Para manter um servidor no ar, rode-o sem "&".'

const endOf = (codigo: number) =>
  codigo === 0 ? t('concluído') : codigo === -2 ? t('interrompido') : t('saiu com código {codigo}', { codigo })

/** Shows what the shell tells of a command, which this page may not have started. */
const take = (news: TerminalChunk | TerminalEnd) => {
  const { pasta } = news
  Object.assign(term, { rodando: 'texto' in news, pasta })
  if ('texto' in news) return write(pasta, news.texto, news.canal)
  const { codigo, hadLeft } = news
  const isAtStart = outputOf(pasta).at(-1)?.texto.endsWith('\n')
  write(pasta, `${isAtStart ? '' : '\n'}[${endOf(codigo)}]\n`, codigo === 0 ? 'fim' : 'erro')
  if (hadLeft) write(pasta, `[${t(LEFT)}]\n`, 'erro')
}
onTermData(take)

/** Runs what waits for the end of a command. Whoever stops that one stops what was to follow it. */
const goOn = ({ pasta, codigo }: TerminalEnd) => {
  const [next, ...waiting] = codigo === -2 ? [] : term.fila
  term.fila = waiting
  if (next) void run(next, pasta)
}

// All that came before the answer is in it, too.
void termSaid().then(said => {
  term.saidas.clear()
  said.forEach(take)
  const { userId, ...left } = parsed<{ userId: unknown }>(written.get()) ?? {}
  // Nothing runs twice.
  written.set('')
  if (userId === state.currentUser?.userId) Object.assign(term, left)
  // The end that they wait for may have come while the page was away.
  const last = said.at(-1)
  if (last && 'codigo' in last) goOn(last)
  redraw()
  // Until here, a page that is left has nothing newer to keep.
  addEventListener('pagehide', () => {
    const { comando, fila } = term
    written.set(JSON.stringify({ userId: state.currentUser?.userId, comando, fila }))
  })
})

onTermEnd(end => {
  take(end)
  const { pasta, codigo } = end
  announce(`Terminal: ${endOf(codigo)}`)
  // The button that stops has gone, and may have had the focus.
  redraw(() => document.activeElement === document.body && leadFocus(field()))
  goOn(end)
  const project = state.codeProjetos.get(pasta)
  if (project) filesChange.tell(project)
})

/** The commands that were run on this device. */
const commands = latest('vx_code_term_hist', 50)

const run = async (command: string, pasta: string) => {
  Object.assign(term, { rodando: true, pasta })
  write(pasta, `$ ${command}\n`, 'cmd')
  try {
    await termRun(command, pasta)
  } catch (error) {
    term.rodando = (error as Error).message === COMMAND_RUNS
    write(pasta, `[${saidBy(error as Error)}]\n`, 'erro')
  }
}

/** What is typed while a command runs waits for its turn, as in every terminal. */
const codeTermRodar = () => {
  const command = term.comando.trim()
  if (!command) return
  commands.add(command)
  Object.assign(term, { comando: '', historico: -1 })
  if (!term.rodando) return void run(command, shownFolder())
  term.fila.push(command)
  redraw()
}

/** Without a text to copy, it stops the command, as in every terminal. */
const codeTermCtrlC = ({ ctrlKey, key }: KeyboardEvent) => {
  if (ctrlKey && key === 'c' && !`${getSelection()}`) void termStop()
}

const codeTermKey = (event: KeyboardEvent) => {
  const { key } = event
  if (event.isComposing) return
  const history = commands.all()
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

/** Wherever an output comes up, its latest lines show. */
const showEnd = (area?: Element) => area && redraw(() => area.scrollTo(0, Number.MAX_SAFE_INTEGER))

/** Some lines of the output, which are laid out while they are in sight. */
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
      html`<pre id="codeTermSaida" tabindex="0" ${ref(showEnd)}>${repeat(inLines(outputOf(folder)), ([first]) => first, lines)}</pre>`,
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

/** A colleague's project lies on their computer. */
const isHere = () => !activeProject()?.suggest

export const terminal = () => (term.isOpen && isHere() ? panel() : nothing)

export const terminalButton = () => {
  const { isOpen } = term
  if (!isHere()) return nothing
  const look = isOpen ? 'on' : ''
  return iconButton('square-terminal', t('Terminal desta pasta'), codeAlternarTerminal, { look, pressed: isOpen })
}

projectEnds.on(({ pasta }) => {
  forget(pasta)
  if (term.rodando && term.pasta === pasta) void termStop()
})
