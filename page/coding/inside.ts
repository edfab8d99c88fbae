import type { EngineId } from '../../common/coding'
import { t } from '../kernel/language'
import { showScreen } from '../kernel/screen'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { normalizarLocalUrl, refreshLocalLlmCatalog } from '../models/local-server'
import { loadBases } from './knowledge'
import { activeProject } from './project'
import { codeRenderStatus } from './status'
import { codeTrocarMotorPara } from './switches'
import './listen'
import './picks'
import './projects-list'
import './screen'
import './watch'

export { codeRetomar } from './resume'

/** Shows the coding screen. Whatever works there has gone on meanwhile. */
export const openCodeModule = async (motor: EngineId) => {
  showScreen('code')
  void services.models?.loadUserFeatures()
  void loadBases()
  const { LOCAL_LLM_URL: local } = state
  // It may be off.
  if (local) void refreshLocalLlmCatalog(normalizarLocalUrl(local), () => true).catch(() => {})
  await codeTrocarMotorPara(motor)
  if (!activeProject()) codeRenderStatus(t('Escolha a pasta do projeto para começar.'))
}
