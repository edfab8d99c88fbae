import { t } from '../../kernel/language'

/** A failure as the shell tells it, in Portuguese: what went wrong and, behind a line, what helps. */
export const shellWords = (text: string) =>
  text
    .split(' | ')
    .map(part => t(part))
    .join(' | ')
