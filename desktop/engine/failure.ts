import type { EngineError, TranslatableText } from '../../common/coding'
import { CUT_MESSAGES, type CutReason } from '../../common/cut-reason'
import { fillPlaces } from '../../common/text'

/** An error with `words` for people, which are translated, and a `message` for the model, which may need more details. */
export const failure = (words: TranslatableText, message = fillPlaces(words.text, words.values)) =>
  Object.assign(new Error(message), { words })

/** The reason for ending something that the agent is no longer allowed to do. */
export const WITHDRAWN = {
  message: 'A pessoa não permite mais isto, e o que estava em andamento foi encerrado.',
  words: { text: 'Foi encerrado, porque o agente não pode mais fazer isto.' },
}

/** The reason for ending something that the person has stopped. */
export const INTERRUPTED = { message: 'Interrompido pela pessoa.' }

/** What people read about an invalid call. The details are only for the model. */
export const INVALID_CALL = { text: 'O pedido do agente tinha um erro, e nada foi feito.' }

/** The reason for refusing a change while the access is read-only. */
export const READ_ONLY_ACCESS = {
  message: 'O modo de acesso agora é READ ONLY: nada é escrito nem executado. Continue só lendo.',
  words: { text: 'O agente só pode ler agora.' },
}

export const FILE_NOT_FOUND = { text: 'Não existe nesta pasta.' }

/** Why a tool failed. For a missing file, people don't read the system's error. */
export const reasonOf = ({ code, message, words }: NodeJS.ErrnoException & EngineError) => ({
  message,
  words: code === 'ENOENT' ? FILE_NOT_FOUND : words,
})

const EMPTY = { text: 'O modelo não respondeu nada. Peça de novo ou escolha outro modelo.' }
const ALL_THOUGHT = {
  text: 'O modelo só pensou, até o tamanho máximo de uma resposta. Peça em partes menores, ou diminua o esforço.',
}

/** Why a model stopped early, and what helps; null if its answer is complete. */
export const whyStopped = (hasText: boolean, cutReason: CutReason | null) => {
  if (cutReason && (hasText || cutReason === 'content_filter')) return { text: CUT_MESSAGES[cutReason] }
  if (hasText) return null
  return cutReason ? ALL_THOUGHT : EMPTY
}
