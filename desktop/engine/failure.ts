import type { EngineError, Words } from '../../common/coding'
import { CUT_WORDS, type Cut } from '../../common/cut'
import { filled } from '../../common/text'

/** What people read of a failure, in their language, and what a model does: it may need to know more. */
export const failure = (words: Words, message = filled(words.text, words.values)) =>
  Object.assign(new Error(message), { words })

/** Why something ended that the agent was at when somebody took it away. */
export const WITHDRAWN = {
  message: 'A pessoa não permite mais isto, e o que estava em andamento foi encerrado.',
  words: { text: 'Foi encerrado, porque o agente não pode mais fazer isto.' },
}

/** Why something ended that the person stopped. */
export const INTERRUPTED = { message: 'Interrompido pela pessoa.' }

/** What people read of a call that its model got wrong: the rest is for the model. */
export const BROKEN = { text: 'O agente pediu isto com um erro, e nada foi feito.' }

/** Why nothing is done that an agent wants to change while it may only look. */
export const ONLY_READING = {
  message: 'O modo de acesso agora é READ ONLY: nada é escrito nem executado. Continue só lendo.',
  words: { text: 'O agente só pode ler agora.' },
}

export const GONE = { text: 'Não existe nesta pasta.' }

/** Why a tool failed. People aren't told of system calls. */
export const reasonOf = ({ code, message, words }: NodeJS.ErrnoException & EngineError) => ({
  message,
  words: code === 'ENOENT' ? GONE : words,
})

const EMPTY = { text: 'O modelo não respondeu nada. Peça de novo ou escolha outro modelo.' }
const ALL_THOUGHT = {
  text: 'O modelo só pensou, até o tamanho máximo de uma resposta. Peça em partes menores, ou diminua o esforço.',
}

/** Why a model stopped before it was done, and what helps; null for one that has said all. */
export const whyStopped = (isSaid: boolean, cut: Cut | null) => {
  if (cut && (isSaid || cut === 'content_filter')) return { text: CUT_WORDS[cut] }
  if (isSaid) return null
  return cut ? ALL_THOUGHT : EMPTY
}
