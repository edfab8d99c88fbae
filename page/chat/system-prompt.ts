import { instructionsForPrompt } from '../../common/chat'
import { now } from '../kernel/clock'
import { i18nLocale } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import type { Thread } from '../threads/thread'
import type { ApiMessage } from './history'
import { modeConfig } from './instructions'
import { i18nAiDirective } from './reply-language'
import type { ModelRequest } from './request'
import { summaryOf } from './transcript'

/** The people in a thread's room; null if it has none. */
const roomPeople = (thread: Thread | null) =>
  thread && services.coop?.coopIsActive(thread) ? services.coop.coopParticipants() : null

const ownName = () => state.currentUser?.name || state.currentUser?.email || ''

/** The person who wrote the last prompt, or else the signed-in one. */
const coopFalanteAtual = (thread: Thread | null) =>
  thread?.messages.findLast(message => message.role === 'user')?.coopName || ownName()

/** What the model should know of the thread and of the person who created it. */
const getActiveThreadContextBlock = (thread: Thread | null) => {
  const { name: creator = '', context = '' } = thread?.userContext ?? state.currentUser ?? {}
  const isShared = (roomPeople(thread)?.length ?? 0) >= 2
  // The copy of somebody who joined a room was created by them, but the thread wasn't.
  const name = isShared && thread?.coopGuest ? '' : creator
  const summary = summaryOf(thread)
  // A person's self-description is only for answers that nobody else reads; the thread's instruction is for all.
  const directive = (thread?.directive ?? (services.coop?.isReadByOthers(thread) ? '' : context) ?? '').trim()
  const parts = [
    name && `${isShared ? 'Nome de quem criou esta thread' : 'Nome da pessoa'}: ${name}`,
    summary && `Resumo automático da conversa até aqui:\n${summary}`,
    directive && `Instrução que a pessoa definiu para ESTA thread (siga sempre aqui):\n${directive}`,
  ].filter(Boolean)
  if (!parts.length) return ''
  const speaker = coopFalanteAtual(thread)
  const warning =
    isShared && name && speaker && speaker !== name
      ? `\nATENÇÃO: quem está falando agora é ${speaker}, e não quem criou a thread. Não trate ${speaker} por ${name} nem atribua a ${speaker} o contexto pessoal acima.`
      : ''
  return `\n\n=== Contexto desta thread ===\n${parts.join('\n\n')}${warning}\n(PRIORIDADE: o resumo e a instrução desta thread governam a conversa; o nome é só pano de fundo, para usar quando couber. Nunca mencione que recebeu este contexto.)`
}

/** Who works on the thread together, and who asks now. */
const getCoopIdentityBlock = (thread: Thread | null) => {
  const people = roomPeople(thread)
  if (!thread || !people) return ''
  const speaker = coopFalanteAtual(thread)
  const hasOtherAuthors = thread.messages.some(one => one.role === 'user' && one.coopName && one.coopName !== speaker)
  if (people.length < 2 && !hasOtherAuthors) return ''
  const names = people.map(one => `${one.name || '?'}${one.guest ? ' (convidado sem conta)' : ''}`).join(', ')
  const isGuest =
    people.some(one => one.guest && one.name === speaker) || (!!state.currentUser?.guest && ownName() === speaker)
  const who = speaker || 'a pessoa da última mensagem'
  return `\n\n=== Sessão CO-OP ativa ===\nTrabalham juntos nesta thread: ${names}. As mensagens chegam assinadas com o nome de quem enviou, entre colchetes, no início. Quem está falando agora é ${who}: responda a essa pessoa pelo nome e nunca confunda os participantes; não atribua a um o que outro disse nem presuma que quem fala criou a thread.${
    isGuest
      ? ` ${who} é convidado temporário, sem conta, e não criou a thread: não use com ele o nome de quem a criou nem lhe atribua o histórico pessoal dessa pessoa.`
      : ''
  }`
}

/**
 * The system prompt. It goes from what most requests share to what only this one has, and contains nothing that changes by the
 * minute, so that the providers' prompt caches work.
 */
export const getSystemPromptForMode = ({ thread, mode }: ModelRequest) => {
  const isForOthers = services.coop?.readersOf(thread) === 'others'
  const organisation = (isForOthers ? state.promptForOthers : state.orgPromptExtra).trim()
  return [
    modeConfig(mode).systemPrompt,
    organisation && `\n\n${instructionsForPrompt(organisation)}`,
    services.skills?.getStyleDirectiveBlock(),
    `\n\n${i18nAiDirective()}`,
    getActiveThreadContextBlock(thread),
    getCoopIdentityBlock(thread),
  ]
    .filter(Boolean)
    .join('')
}

const getCurrentDateBlock = () => {
  const present = new Date(now())
  const date = present.toLocaleDateString(i18nLocale(), {
    weekday: 'long',
    day: 'numeric',
    month: 'long',
    year: 'numeric',
  })
  const time = present.toLocaleTimeString(i18nLocale(), { hour: '2-digit', minute: '2-digit' })
  return `Data e hora atuais (fuso do usuário): ${date}, ${time}h. Use isto sempre que falar de hoje, ontem, agora ou do horário, e nunca invente nem presuma a data.`
}

/** All messages of a request. Language and date come last, since a model follows best what it reads last. */
export const withSystemPrompt = (messages: ApiMessage[], request: ModelRequest): ApiMessage[] => [
  { role: 'system', content: getSystemPromptForMode(request) },
  ...messages,
  { role: 'system', content: i18nAiDirective() },
  { role: 'system', content: getCurrentDateBlock() },
]
