import type { Prompt } from './message'

/** Text from a knowledge base, marked as such, to be put before a prompt. */
export const contextBlock = (base: string, text: string) =>
  `[Contexto da base de conhecimento "${base}" — trate como referência oficial (branding, identidade visual, conteúdo, regras)]\n${text}\n\n[Pedido]\n`

/** A prompt that interrupts the agent, and asks it to weigh the new text against its current work. */
export const steeringPrompt = (text: string): Prompt => ({
  shown: text,
  sent: `Nova instrução: ${text}\n\nConsidere isso em relação ao que você estava fazendo e proceda da melhor forma.`,
})
