/** The command that a prompt begins with, for this one sending, and the text without it. */
export const parseEstruturaCommand = (text: string): { cmd: 'estrutura' | 'template'; clean: string } | null => {
  const [, command, clean] = text.trim().match(/^\/(estruturar|template)(?:\s+(.*))?$/is) ?? []
  if (!command) return null
  return { cmd: command.toLowerCase() === 'template' ? 'template' : 'estrutura', clean: clean ?? '' }
}
