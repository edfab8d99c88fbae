import { addAccountHooks } from '../../account/lifecycle'
import { conversationHead } from '../../chat/screen'
import { askConfirmation } from '../../kernel/dialog'
import { frame, isMobileLayout } from '../../kernel/frame'
import { t } from '../../kernel/language'
import { nothing } from '../../kernel/markup'
import { services } from '../../kernel/services'
import { state } from '../../kernel/state'
import { listedThreads } from '../../threads/cards'
import { banner } from './banner'
import { coopGuestBloqueiaPrompt, coopGuestLockAtivo } from './lock'
import { finishUpgrade } from './upgrade'

const guests = {
  /** Whether this person is a guest who may only read now. */
  coopGuestLockAtivo,
  /** Whether this person is a guest who may only read now. If so, it also offers them an account. */
  coopGuestBloqueiaPrompt,
}

declare module '../../kernel/services' {
  interface Services {
    /** Temporary accounts of people who were invited to a room. */
    guests?: typeof guests
  }
}
services.guests = guests

// Under the side bar's lists, or above the messages where there is no side bar.
frame.float.add({ name: 'guests', order: 10, view: () => (isMobileLayout() ? nothing : banner()) })
conversationHead.add({ name: 'guests', view: () => (isMobileLayout() ? banner() : nothing) })

// First of all: the upgrade changes what the account may use.
addAccountHooks({
  name: 'guests',
  order: 5,
  // If it fails, this person stays a guest, and the next start tries again.
  begin: user => finishUpgrade(user).catch(error => console.warn('[Velmora] Conta de convidado:', error)),
  // A guest has no password to sign in with again.
  mayEnd() {
    if (!state.currentUser?.guest || !listedThreads().length) return true
    const question = t(
      'Você está aqui como convidado: ao sair, perde as threads que tem aqui.\n\nPara ficar com elas, crie sua conta antes. Sair mesmo assim?',
    )
    return askConfirmation(question, t('Sair'), true)
  },
})
