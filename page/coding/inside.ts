import type { EngineId } from '../../common/coding'
import { t } from '../kernel/language'
import { showScreen } from '../kernel/screen'
import { state } from '../kernel/state'
import { chooseMotor } from './motor'
import { codeRenderStatus } from './status'
import './listen'
import './projects-list'
import './screen'

/** Shows the coding screen. Whatever works there has gone on meanwhile. */
export const openCodeModule = async (motor?: EngineId) => {
  state.hasOpencode = (await window.velmoraCode!.status()).hasOpencode
  if (motor && !state.codeMotor) chooseMotor(motor)
  if (!state.codePasta) codeRenderStatus(t('Escolha a pasta do projeto para começar.'))
  showScreen('code')
}
