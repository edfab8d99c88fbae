import { doLogout } from '../../account/session'
import { openQuestion } from '../../kernel/dialog'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { ownName } from '../room/session'
import { linkInQuestion, roomToJoin } from './tab-values'

/**
 * On a shared computer, the last guest is mostly still signed in, and the next one would speak under their name. So they are asked
 * who they are before they enter a room by its link. Resolves to whether to go in; somebody else first gives their own name.
 */
export const isSameGuest = async (code: string): Promise<boolean> => {
  // In a tab that is in the room already, or whose guest has just given their name, it is the same person.
  if (!state.currentUser?.guest || roomToJoin.get() === code) return true
  const nome = ownName(t('Convidado'))
  linkInQuestion.set(code)
  const isSame = await openQuestion<boolean>(answer => ({
    title: t('Você é {nome}?', { nome }),
    look: 'says',
    isReadOut: true,
    body: () =>
      html`<p class="muted">O último convidado deste navegador entrou com este nome. Quando outra pessoa entra, as threads dele aqui se perdem.</p>`,
    footer: () => html`
      <button class="btn" @click=${() => answer(false)}>Sou outra pessoa</button>
      <button class="btn go" autofocus @click=${() => answer(true)}>Entrar na sala</button>`,
  }))
  linkInQuestion.set('')
  if (isSame === false) {
    await doLogout()
    location.replace(`/coop-guest.html?room=${encodeURIComponent(code)}`)
  }
  return isSame === true
}
