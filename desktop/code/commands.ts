import { COMMAND_RUNS, type TerminalChunk, type TerminalEnd, type VelmoraCode } from '../../common/desktop'
import { newEvent } from '../../common/event'
import type { Account } from '../account'
import type { PickedFolders } from '../folders'
import { type Program, startProgram } from '../process'

/** How long output is collected before the page gets it, in ms, and how many characters are left of it if it is too long. */
const [SEND_EVERY_MS, MAX_CHUNK_CHARS] = [50, 64 * 1024]
/** How many characters of output are kept for a page that is reloaded, and how many each piece counts in addition. */
const [MAX_KEPT_CHARS, PIECE_OVERHEAD_CHARS] = [400_000, 100]
/** How many characters the page can process in a millisecond. Faster output would keep arriving long after the command's end. */
const PAGE_CHARS_PER_MS = 400

/** Collects output, and passes it on at intervals. If there is too much, only the latest part is passed on. */
const newOutputBuffer = (send: (canal: TerminalChunk['canal'], texto: string) => void) => {
  let pending: Pick<TerminalChunk, 'canal' | 'texto'>[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The time at which the page will have processed the previous output. */
  let readyAt = 0
  const flush = () => {
    clearTimeout(timer)
    timer = undefined
    const pieces = pending
    pending = []
    readyAt = Date.now()
    for (const { canal, texto } of pieces) {
      send(canal, texto)
      readyAt += texto.length / PAGE_CHARS_PER_MS
    }
  }
  const add = (canal: TerminalChunk['canal'], text: string) => {
    const last = pending.at(-1)
    if (last?.canal === canal) last.texto += text
    else pending.push({ canal, texto: text })
    const newest = pending.at(-1)!
    if (newest.texto.length > 2 * MAX_CHUNK_CHARS) newest.texto = `[…]${newest.texto.slice(-MAX_CHUNK_CHARS)}`
    // Many short pieces that alternate between the channels have to be limited, too.
    if (pending.length > 1000) pending.shift()
    timer ??= setTimeout(flush, Math.max(SEND_EVERY_MS, readyAt - Date.now()))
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
export const newCommands = (folders: PickedFolders, account: Account) => {
  const chunks = newEvent<[TerminalChunk]>()
  const ends = newEvent<[TerminalEnd]>()
  let current: Program | undefined
  let lastId = 0
  let keptOutput: (TerminalChunk | TerminalEnd)[] = []
  const keep = (entry: TerminalChunk | TerminalEnd) => {
    keptOutput.push(entry)
    let length = 0
    const lastDropped = keptOutput.findLastIndex(
      one => (length += PIECE_OVERHEAD_CHARS + ('texto' in one ? one.texto.length : 0)) > MAX_KEPT_CHARS,
    )
    keptOutput = keptOutput.slice(lastDropped + 1)
  }
  account.onChange(() => {
    keptOutput = []
    void current?.stop()
  })

  return {
    async termRun(comando, pasta) {
      if (!comando?.trim()) throw new Error('Comando vazio.')
      const cwd = folders.resolve(pasta)
      if (!cwd) throw new Error('Abra uma pasta de projeto antes.')
      if (current) throw new Error(COMMAND_RUNS)
      const id = ++lastId
      // The next account must not see what the command prints while it ends.
      const owner = account.id
      const { add, flush } = newOutputBuffer((canal, texto) => {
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
    termSaid: async () => keptOutput,
    async termForget(pasta) {
      keptOutput = keptOutput.filter(one => one.pasta !== pasta)
    },
    onTermData: chunks.on,
    onTermEnd: ends.on,
  } satisfies Partial<VelmoraCode>
}
