import type { Prompt } from './message'

/** What the agent reads of a prompt besides the person's own words. Only this file knows its form. */

const CONTEXT = '[Contexto da base de conhecimento '
const REQUEST = '\n\n[Pedido]\n'
const NEWS = 'Nova instrução: '
const ADVICE = '\n\nConsidere isso em relação ao que você estava fazendo e proceda da melhor forma.'

/** What a knowledge base says of a prompt, to stand before it. */
export const contextBlock = (base: string, text: string) =>
  `${CONTEXT}"${base}" — trate como referência oficial (branding, identidade visual, conteúdo, regras)]\n${text}${REQUEST}`

/** A prompt that interrupts the agent, which is to weigh it against what it was doing. */
export const steering = (text: string): Prompt => ({ shown: text, sent: NEWS + text + ADVICE })

/** The person's words in what the agent got. */
export const wordsIn = (sent: string) => {
  const own = sent.startsWith(CONTEXT) ? sent.slice(sent.indexOf(REQUEST) + REQUEST.length) : sent
  return own.startsWith(NEWS) && own.endsWith(ADVICE) ? own.slice(NEWS.length, -ADVICE.length) : own
}
