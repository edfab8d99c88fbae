import { conversationOf } from '../chat/transcript'
import { t } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { type ChatMessage, isPrompt } from '../threads/message'
import type { Thread } from '../threads/thread'
import { skillsAtivasPara } from './store'

declare module '../threads/message' {
  interface ChatMessage {
    /** The names of the skills that went with this prompt. */
    skills?: string[]
  }
}

type Context = Parameters<typeof skillsAtivasPara>[0]

/** Whether a thread's answers follow the person's skills. Answers that others read too don't. */
const followsSkills = (thread?: Thread | null) => !thread || !services.coop?.isReadByOthers(thread)

/** The names of the skills that an answer follows. */
export const skillsAtivasNomes = (contexto: Context, thread?: Thread | null) =>
  followsSkills(thread) ? skillsAtivasPara(contexto).map(({ nome }) => nome) : []

const instructions = (contexto: Context) =>
  skillsAtivasPara(contexto).flatMap(({ id, nome, instrucoes }) => {
    const extra = state._skillsExtras[id]
    return [
      '',
      `## Skill: ${nome}`,
      instrucoes,
      ...(extra ? [`ACRÉSCIMO DA PESSOA (vale junto com esta skill): ${extra}`] : []),
    ]
  })

const followUpInstructions = (followedBefore: string[], added: string[]) => [
  '',
  ...(added.length
    ? [
        `ENTRARAM AGORA: ${added.join(', ')}. Nenhuma resposta acima as seguiu: aplique-as por inteiro nesta.`,
        '',
        `EVOLUÇÃO — a primeira análise com ${followedBefore.join(', ')} já foi entregue acima:`,
      ]
    : ['EVOLUÇÃO — a primeira análise com estas skills já foi entregue acima:']),
  '1. Responda com naturalidade, sem repetir a análise completa nem reaplicar cada critério do zero.',
  '2. Se o pedido tiver relação com a primeira análise, abra com uma ou duas linhas sobre o que mudou ou evoluiu desde então: novidade, confirmação ou divergência.',
  '3. Só refaça a análise completa quando a pessoa pedir isso com todas as letras, como em "refaça a análise" ou "analise tudo de novo".',
]

const switchedOffNotice = ({ skillsUsadasNomes }: Thread) =>
  `SKILLS DESATIVADAS: esta conversa usou skills antes (${skillsUsadasNomes?.join(', ') || 'skills'}), e a pessoa as desligou.
Não siga mais as instruções delas, nem a persona, o estilo ou o formato que pediam: respostas anteriores os seguiram, mas a partir de agora volte ao comportamento padrão do Velmora.`

/** The names of the skills that the answers above a prompt follow. Hidden and failed answers don't count. */
const followedSkills = (thread: Thread, prompt: ChatMessage) => {
  const conversation = conversationOf(thread)
  const earlier = conversation.slice(0, conversation.indexOf(prompt))
  const answered = earlier.filter((one, at) => isPrompt(one) && earlier[at + 1]?.role === 'ai')
  const { messages, skillsUsadasNomes } = thread
  // Older versions only noted on the thread which skills its latest request had.
  if (skillsUsadasNomes && answered.length && !messages.some(({ skills }) => skills)) {
    answered.at(-1)!.skills = skillsUsadasNomes
  }
  return answered.flatMap(({ skills = [] }) => skills)
}

/**
 * The part of a request that tells the model about the person's skills; undefined if there is nothing to say. The prompt notes
 * which skills went with it, so that later answers build on the first one. The thread notes the latest ones, so that the model
 * learns when skills are switched off.
 */
export const skillsTextoParaPrompt = (
  contexto: Context,
  thread?: Thread | null,
  prompt = thread?.messages.findLast(isPrompt),
): string | undefined => {
  const names = skillsAtivasNomes(contexto, thread)
  const used = thread && prompt ? followedSkills(thread, prompt) : []
  const isRepeated = !!prompt?.skills
  if (prompt && (names.length || isRepeated)) prompt.skills = names
  if (!followsSkills(thread)) return undefined
  if (!names.length) return thread?.skillsJaUsadas ? switchedOffNotice(thread) : undefined
  const followedBefore = names.filter(name => used.includes(name))
  const isFirst = !followedBefore.length
  if (thread) {
    thread.skillsJaUsadas = true
    thread.skillsUsadasNomes = names
    if (isFirst && !isRepeated) {
      const text = t('Skills: este envio faz a análise inicial — os próximos evoluem a partir dela, sem repetir tudo.')
      setTimeout(coopToast, 600, text)
    }
  }
  return [
    'SKILLS ATIVAS — instruções permanentes da pessoa que pediu. Aplique-as além das demais regras:',
    ...instructions(contexto),
    ...(isFirst
      ? []
      : followUpInstructions(
          followedBefore,
          names.filter(name => !followedBefore.includes(name)),
        )),
  ].join('\n')
}

/** The text about skills for the analysis of a document, which never builds on an earlier answer. */
export const skillsDiretivaParaAnalise = (contexto: Context): string =>
  skillsAtivasPara(contexto).length
    ? [
        'SKILLS ATIVAS — instruções permanentes da pessoa que pediu. Aplique-as também nesta análise de documento:',
        ...instructions(contexto),
      ].join('\n')
    : ''
