import type { User } from '../account/user'
import { t } from '../kernel/language'
import { showScreen } from '../kernel/screen'
import { state } from '../kernel/state'
import { newMessage } from '../threads/message'
import { activateThread, makeThread } from '../threads/open'
import { addThread, storeThread } from '../threads/store'
import type { Answers } from './wizard-steps'

/** Opens the first thread of an empty account. It knows what the person answered in the wizard. */
export const makeFirstThread = (user: User, { nickname, role, goal }: Answers) => {
  if (state.threads.length) return
  const name = nickname.trim()
  const facts = [`${t('Papel')}: ${t(role)}`, `${t('Objetivos')}: ${goal.map(one => t(one)).join(', ')}`]
  const context = facts.join('; ')
  // Later threads get it, too, unless the person has written a text about themselves. It isn't saved to the account.
  user.context ||= context
  const greeting = [
    t('Oi, {nome}! Preparei esta thread com base no que você me contou no onboarding:', { nome: name }),
    ...facts.map(line => `• ${line}`),
    '',
    t('É só escrever aqui embaixo — to pronto pra ajudar!'),
  ]
  const thread = makeThread({
    title: t('Bem-vindo(a), {nome}!', { nome: name }),
    onbSeed: true,
    userContext: { name: name, context },
    messages: [newMessage({ role: 'ai', greeting: true, content: greeting.join('\n') })],
  })
  addThread(thread)
  void storeThread(thread)
  activateThread(thread)
  showScreen('chat')
}
