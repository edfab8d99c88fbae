/** The command at the beginning of a prompt, and the text after it; null without a command. */
export const parseEstruturaCommand = (text: string): { cmd: 'estrutura' | 'template'; clean: string } | null => {
  const [, command, clean] = text.trim().match(/^\/(estruturar|template)(?:\s+(.*))?$/is) ?? []
  if (!command) return null
  return { cmd: command.toLowerCase() === 'template' ? 'template' : 'estrutura', clean: clean ?? '' }
}
