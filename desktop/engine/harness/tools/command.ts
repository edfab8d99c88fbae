import { beginning } from '../../../../common/text'
import { startProgram } from '../../../process'
import { runCard } from '../../cards'
import { LEFT_BEHIND, leavesFolder } from '../../leaving'
import { LONGEST, nativeTool, text } from './tool'

/** How many characters of a command's output, and of its errors, are kept while it runs. */
const KEPT = 8 * 1024 * 1024

/** Removes the middle of an output that is too long, since its beginning and its end say most. */
const shortened = (output: string, most: number) => {
  if (output.length <= most) return output
  const end = output.slice(-most / 2).replace(/^\p{Surrogate}/u, '')
  return `${beginning(output, most / 2)}\n[saída truncada]\n${end}`
}

/** The system's shell with a command line. In Windows, "chcp 65001" switches it to UTF-8. */
const shellFor = (command: string): [string, string[]] =>
  process.platform === 'win32'
    ? ['cmd.exe', ['/d', '/s', '/c', `"chcp 65001>nul & ${command}"`]]
    : ['/bin/sh', ['-c', command]]

export const runCommand = nativeTool<{ command: string }>({
  name: 'run_command',
  plugin: 'shell',
  description: 'Executa um comando de shell NA PASTA DO PROJETO (npm, git, build, testes). Use só quando necessário.',
  needs: { command: text('Linha de comando completa') },
  asks: ({ command }) => runCard(command),
  isBeyond: ({ command }, { session }) => leavesFolder(command, session.dir, session.own),
  async run({ command }, { session, settings, signal }) {
    const seconds = Math.max(5, settings.plugins.config.shellTimeout)
    const output = { said: '', complained: '' }
    const keep = (name: keyof typeof output) => (piece: string) => {
      output[name] += piece
      if (output[name].length > 2 * KEPT) output[name] = shortened(output[name], KEPT)
    }
    const late = AbortSignal.timeout(seconds * 1000)
    const { ended } = startProgram(...shellFor(command), {
      cwd: session.dir,
      windowsVerbatimArguments: true,
      leavesNothing: true,
      until: AbortSignal.any([signal, late]),
      onOutput: keep('said'),
      onError: keep('complained'),
    })
    const { code: own, error, hadLeft } = await ended
    const end = signal.aborted
      ? '[comando interrompido pela pessoa]'
      : late.aborted
        ? `[comando estourou o tempo de ${seconds}s e foi encerrado]`
        : ''
    const left = hadLeft && !end ? `\n${LEFT_BEHIND}` : ''
    const { said, complained } = output
    const all = [said, complained && (said ? `\n[stderr]\n${complained}` : complained), error?.message].filter(Boolean)
    const whole = `${all.join('')}${end && `\n${end}`}${left}`
    const code = end ? 1 : (own ?? 1)
    return { code, text: `exit code ${code}\n${shortened(whole, LONGEST).trim() || '(sem saída)'}` }
  },
})
