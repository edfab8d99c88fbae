import { cutMiddle } from '../../../../common/text'
import { startProgram } from '../../../process'
import { commandCard } from '../../cards'
import { BACKGROUND_ENDED, leavesFolder } from '../../leaves-folder'
import { MAX_RESULT_CHARS, nativeTool, text } from './tool'

/** How many characters of a command's output, and of its errors, are kept while it runs. */
const MAX_KEPT_CHARS = 8 * 1024 * 1024

/** Takes the place of what was removed from an output. */
const CUT_MARK = '[saída truncada]'

/** The system's shell with a command line. In Windows, "chcp 65001" switches it to UTF-8. */
const shellFor = (command: string): [string, string[]] =>
  process.platform === 'win32'
    ? ['cmd.exe', ['/d', '/s', '/c', `"chcp 65001>nul & ${command}"`]]
    : ['/bin/sh', ['-c', command]]

export const runCommand = nativeTool<{ command: string }>({
  name: 'run_command',
  plugin: 'shell',
  description: 'Executa um comando de shell NA PASTA DO PROJETO (npm, git, build, testes). Use só quando necessário.',
  required: { command: text('Linha de comando completa') },
  asks: ({ command }) => commandCard(command),
  asksAnyway: ({ command }, { session }) => leavesFolder(command, session.dir, session.temporaryFiles),
  async run({ command }, { session, settings, signal }) {
    const seconds = Math.max(5, settings.plugins.config.shellTimeout)
    const output = { stdout: '', stderr: '' }
    const keep = (name: keyof typeof output) => (piece: string) => {
      output[name] += piece
      if (output[name].length > 2 * MAX_KEPT_CHARS) output[name] = cutMiddle(output[name], MAX_KEPT_CHARS, CUT_MARK)
    }
    const timeout = AbortSignal.timeout(seconds * 1000)
    const { ended } = startProgram(...shellFor(command), {
      cwd: session.dir,
      windowsVerbatimArguments: true,
      endsDetached: true,
      until: AbortSignal.any([signal, timeout]),
      onOutput: keep('stdout'),
      onError: keep('stderr'),
    })
    const { code: exitCode, error, hadLeft } = await ended
    const endNote = signal.aborted
      ? '[comando interrompido pela pessoa]'
      : timeout.aborted
        ? `[comando estourou o tempo de ${seconds}s e foi encerrado]`
        : ''
    const backgroundNote = hadLeft && !endNote ? `\n${BACKGROUND_ENDED}` : ''
    const { stdout, stderr } = output
    const pieces = [stdout, stderr && (stdout ? `\n[stderr]\n${stderr}` : stderr), error?.message].filter(Boolean)
    const result = `${pieces.join('')}${endNote && `\n${endNote}`}${backgroundNote}`
    const code = endNote ? 1 : (exitCode ?? 1)
    return { code, text: `exit code ${code}\n${cutMiddle(result, MAX_RESULT_CHARS, CUT_MARK).trim() || '(sem saída)'}` }
  },
})
