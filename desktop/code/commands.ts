import { COMMAND_RUNS, type TerminalChunk, type TerminalEnd, type VelmoraCode } from '../../common/desktop'
import { newNotice } from '../../common/notice'
import type { Account } from '../account'
import type { Folders } from '../folders'
import { type Program, startProgram } from '../process'

/** How long output is collected before the page gets it, in ms, and to how many characters it is cut if that is too much. */
const [EVERY, MOST] = [50, 64 * 1024]
/** How many characters of output are kept for a page that is reloaded, and how many each piece counts in addition. */
const [KEPT, PIECE] = [400_000, 100]
/** How many characters the page can process in a millisecond. Faster output would keep arriving long after its end. */
const PACE = 400

/** Collects output, and passes it on at intervals. If there is too much, only the latest part is passed on. */
const gatherer = (hand: (canal: TerminalChunk['canal'], texto: string) => void) => {
  let gathered: Pick<TerminalChunk, 'canal' | 'texto'>[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The time at which the page will have processed the previous output. */
  let ready = 0
  const flush = () => {
    clearTimeout(timer)
    timer = undefined
    const pieces = gathered
    gathered = []
    ready = Date.now()
    for (const { canal, texto } of pieces) {
      hand(canal, texto)
      ready += texto.length / PACE
    }
  }
  const add = (canal: TerminalChunk['canal'], text: string) => {
    const last = gathered.at(-1)
    if (last?.canal === canal) last.texto += text
    else gathered.push({ canal, texto: text })
    const newest = gathered.at(-1)!
    if (newest.texto.length > 2 * MOST) newest.texto = `[…]${newest.texto.slice(-MOST)}`
    // Many short pieces that alternate between the channels have to be limited, too.
    if (gathered.length > 1000) gathered.shift()
    timer ??= setTimeout(flush, Math.max(EVERY, ready - Date.now()))
  }
  return { add, flush }
}

/** On Windows: without a profile, which could print a greeting, and with UTF-8 as the encoding of the output. */
const shellFor = (command: string): [string, string[]] =>
  process.platform === 'win32'
    ? [
        'powershell.exe',
        [
          '-NoProfile',
          '-NonInteractive',
          '-Command',
          `try{[Console]::OutputEncoding=[Text.Encoding]::UTF8}catch{};${command}`,
        ],
      ]
    : ['/bin/sh', ['-c', command]]

/** Runs the person's commands, one at a time: two in one folder would get in each other's way. */
export const newCommands = (folders: Folders, account: Account) => {
  const chunks = newNotice<[TerminalChunk]>()
  const ends = newNotice<[TerminalEnd]>()
  let current: Program | undefined
  let last = 0
  let said: (TerminalChunk | TerminalEnd)[] = []
  const keep = (news: TerminalChunk | TerminalEnd) => {
    said.push(news)
    let length = 0
    const first = said.findLastIndex(one => (length += PIECE + ('texto' in one ? one.texto.length : 0)) > KEPT)
    said = said.slice(first + 1)
  }
  account.onChange(() => {
    said = []
    void current?.stop()
  })

  return {
    async termRun(comando, pasta) {
      if (!comando?.trim()) throw new Error('Comando vazio.')
      const cwd = folders.find(pasta)
      if (!cwd) throw new Error('Abra uma pasta de projeto antes.')
      if (current) throw new Error(COMMAND_RUNS)
      const id = ++last
      // The next account must not see what the command prints while it ends.
      const owner = account.id
      const { add, flush } = gatherer((canal, texto) => {
        if (account.id !== owner) return
        const chunk = { id, pasta, canal, texto }
        keep(chunk)
        chunks.tell(chunk)
      })
      keep({ id, pasta, canal: 'cmd', texto: `$ ${comando}\n` })
      current = startProgram(...shellFor(comando), {
        cwd,
        // The page shows plain text, without colours.
        env: { FORCE_COLOR: '0', NO_COLOR: '1' },
        onOutput: text => add('saida', text),
        onError: text => add('erro', text),
      })
      void current.ended.then(({ code, signal, error, hadLeft }) => {
        if (error) add('erro', `não consegui iniciar: ${error.message}`)
        flush()
        current = undefined
        const end = { id, pasta, codigo: signal ? -2 : (code ?? -1), hadLeft }
        if (account.id === owner) keep(end)
        ends.tell(end)
      })
      return { id }
    },
    async termStop() {
      // `current` stays set until the command has ended, which `onTermEnd` reports.
      void current?.stop()
      return { parado: !!current }
    },
    termSaid: async () => said,
    async termForget(pasta) {
      said = said.filter(one => one.pasta !== pasta)
    },
    onTermData: chunks.on,
    onTermEnd: ends.on,
  } satisfies Partial<VelmoraCode>
}
