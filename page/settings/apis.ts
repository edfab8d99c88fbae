import { type ModelProvider, ownApis as routes } from '../../common/models'
import { ask } from '../account/ask'
import { rowAction } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'
import { applyTextChoice, invalidateUserFeatures } from '../models/features'
import { newApiList } from './api-list'
import { ownChoice, settingsAiModoSave, waiting } from './modes'
import { own } from './own-apis'

const isStandard = ({ id }: ModelProvider) => ownChoice('texto').p === id

/** Makes an API the default for new conversations, on all devices. A second click undoes that. */
const makeStandard = async (record: ModelProvider) => {
  const p = isStandard(record) ? '' : record.id
  if (!(await settingsAiModoSave({ texto: { p, m: '' } }))) return
  applyTextChoice()
  await invalidateUserFeatures()
}

const list = newApiList({
  apis: () => [...(state.llmProviders ?? []), ...(own.value ?? [])],
  refresh: own.load,
  ask,
  routes,
  removal: id => `${t('Remover a API "')}${id}"?`,
  saved: 'API salva — ela já está disponível no seletor de IA.',
  chips: record => (isStandard(record) ? html`<span class="chip">padrão</span>` : ''),
  end: record =>
    record.kind === 'image' || record.active === false
      ? ''
      : rowAction(
          'star',
          isStandard(record) ? t('Deixar de usar como padrão') : t('Usar como padrão'),
          record.label || record.id,
          () => makeStandard(record),
          isStandard(record) ? 'on' : '',
        ),
})

export const settingsApiEdit = list.edit

export const ownApis = () => html`
  ${own.value ? '' : waiting(own)}
  ${list.view(own.value)}`
