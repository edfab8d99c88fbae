import type { Prompt } from './message'

/** What the agent reads of a prompt besides the person's own words. */

/** What a knowledge base says of a prompt, to stand before it. */
export const contextBlock = (base: string, text: string) =>
  `[Contexto da base de conhecimento "${base}" — trate como referência oficial (branding, identidade visual, conteúdo, regras)]\n${text}\n\n[Pedido]\n`

/** A prompt that interrupts the agent, which is to weigh it against what it was doing. */
export const steering = (text: string): Prompt => ({
  shown: text,
  sent: `Nova instrução: ${text}\n\nConsidere isso em relação ao que você estava fazendo e proceda da melhor forma.`,
})
