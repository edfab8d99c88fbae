import { onAccount } from '../account/lifetime'
import { sure } from '../kernel/dialog'
import { t } from '../kernel/language'
import { loadData } from './load'
import { deactivate, keepPrompt } from './open'

/** Reads the account's threads, until the device gives them or the person goes on without. */
const load = async () => {
  while (!(await loadData())) {
    const again = await sure(
      t(
        'Não foi possível ler seus dados neste aparelho. Nada foi apagado.\n\nFeche outras janelas do Velmora e tente de novo.',
      ),
      t('Tentar de novo'),
    )
    if (!again) return
  }
}

onAccount({ name: 'threads', order: 20, begin: load, end: deactivate })

addEventListener('pagehide', keepPrompt)
addEventListener('visibilitychange', () => document.hidden && keepPrompt())
// A title or description that is being edited is stored when its field is left: a reload leaves it, while there is time.
addEventListener('beforeunload', () => (document.activeElement as HTMLElement | null)?.blur())
