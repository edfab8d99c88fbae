import { t } from '../../kernel/language'

/** Translates an error of the shell from Portuguese. It says what went wrong and, after a "|", what helps. */
export const translateShellError = (text: string) =>
  text
    .split(' | ')
    .map(part => t(part))
    .join(' | ')
