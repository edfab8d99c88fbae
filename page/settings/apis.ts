import { type ModelProvider, ownApiRoutes as routes } from '../../common/models'
import { callService } from '../account/call-service'
import { rowAction } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'
import { applyPreferredModel, invalidateUserFeatures } from '../models/features'
import { newApiList } from './api-list'
import { loadingOrFailure, ownChoice, settingsAiModoSave } from './modes'
import { ownApiSource, storedOwnApis } from './own-apis'

const isDefault = ({ id }: ModelProvider) => ownChoice('texto').p === id

/** Makes an API the default for new conversations, on all devices. A second click undoes that. */
const toggleDefault = async (record: ModelProvider) => {
  const p = isDefault(record) ? '' : record.id
  if (!(await settingsAiModoSave({ texto: { p, m: '' } }))) return
  applyPreferredModel()
  await invalidateUserFeatures()
}

const list = newApiList({
  apis: () => [...(state.llmProviders ?? []), ...(ownApiSource.value ?? [])],
  refresh: ownApiSource.load,
  stored: storedOwnApis,
  ask: callService,
  routes,
  removal: id => `${t('Remover a API "')}${id}"?`,
  savedNotice: 'API salva — ela já está disponível no seletor de IA.',
  chips: record => (isDefault(record) ? html`<span class="chip">padrão</span>` : ''),
  rowEnd: record =>
    record.kind === 'image' || record.active === false
      ? ''
      : rowAction(
          'star',
          isDefault(record) ? t('Deixar de usar como padrão') : t('Usar como padrão'),
          record.label || record.id,
          () => toggleDefault(record),
          isDefault(record) ? 'on' : '',
        ),
})

export const settingsApiEdit = list.edit

export const ownApis = () => html`
  ${ownApiSource.value ? '' : loadingOrFailure(ownApiSource)}
  ${list.view(ownApiSource.value)}`
