import type { AgentPreset } from '../../../common/coding'
import { parseJson } from '../../../common/json'
import { askConfirmation } from '../../kernel/dialog'
import { t } from '../../kernel/language'
import { readLocal, writeLocal } from '../../kernel/local-storage'
import { sendSetting } from '../engine'
import { applySetting, sendEffort, sendPlugins } from './settings'

/** The tools that the agent may use, and instructions for it. The person's own presets are kept on this device only. */
export interface HarnessPreset extends AgentPreset {
  desc: string
  builtIn?: true
}

export const HS_PRESETS_BUILTINS: HarnessPreset[] = [
  {
    id: 'standard',
    nome: 'Standard mode',
    tools: null,
    desc: 'Agente de código completo: edição de arquivos, shell, busca, web, plugins e perguntas.',
    system: '',
    builtIn: true,
  },
  {
    id: 'code',
    nome: 'Code mode',
    tools: null,
    desc: 'Tudo do Standard, guiado a combinar operações multi-passo em sequência curta.',
    system:
      'Priorize resolver em poucas etapas encadeadas: leia só o necessário, edite com precisão e valide com comandos ao final.',
    builtIn: true,
  },
  {
    id: 'minimal',
    nome: 'Minimal mode',
    tools: ['read_file', 'edit_file', 'run_command'],
    desc: 'Agente de duas mãos: shell persistente e editor cirúrgico (leitura + edição).',
    system: 'Seja econômico: poucas chamadas, edições cirúrgicas, sem varrer o projeto à toa.',
    builtIn: true,
  },
  {
    id: 'creator',
    nome: 'Creator mode',
    tools: null,
    desc: 'Para criar presets de agente customizados, com guia de autoria de presets.',
    system:
      'Você também ajuda a pessoa a criar presets de agente: quando pedido, proponha nome, ferramentas e instrução de sistema adequados ao objetivo — ela registra pelo painel Presets.',
    builtIn: true,
  },
]

const PRESET_KEY = 'vx_hs_preset'
const CUSTOM_PRESETS_KEY = 'vx_hs_presets_custom'

export const hsPresetsCustom = (): HarnessPreset[] => {
  const list = parseJson(readLocal(CUSTOM_PRESETS_KEY))
  return Array.isArray(list) ? list : []
}
const hsPresetsCustomSalvar = (list: HarnessPreset[]) => writeLocal(CUSTOM_PRESETS_KEY, JSON.stringify(list))

/** The preset in use. */
export const hsPresetObj = () =>
  [...HS_PRESETS_BUILTINS, ...hsPresetsCustom()].find(({ id }) => id === readLocal(PRESET_KEY)) ??
  HS_PRESETS_BUILTINS[0]

const sendPreset = () => {
  const { id, nome, tools, system } = hsPresetObj()
  return sendSetting('POST /api/preset', {}, { preset: { id, nome, tools, system } })
}

/** Sends our own engine the settings that are kept on this device. They apply to all its sessions. */
export const sendSettings = async () => {
  await sendEffort()
  await sendPreset()
  await sendPlugins()
}

const applyPreset = () => {
  const { nome } = hsPresetObj()
  return applySetting(sendPreset, 'Preset ativo: {nome}.', { nome })
}

export const hsPresetUsar = (id: string) => {
  writeLocal(PRESET_KEY, id)
  return applyPreset()
}

/** Stores a new preset. It isn't in use yet. */
const add = (preset: Omit<HarnessPreset, 'id'>): HarnessPreset => {
  const added = { ...preset, id: `custom_${Date.now().toString(36)}` }
  hsPresetsCustomSalvar([...hsPresetsCustom(), added])
  return added
}

export const hsPresetDuplicar = ({ nome, desc, tools, system }: HarnessPreset) =>
  add({ nome: t('{nome} (cópia)', { nome }), desc, tools, system })

export const hsPresetRascunho = () => add({ nome: t('Meu preset'), desc: '', tools: null, system: '' })

/** Stores an edited preset. If it is in use, the engine gets it at once. */
export const hsPresetSalvarEdicao = (edited: HarnessPreset) => {
  hsPresetsCustomSalvar(hsPresetsCustom().map(one => (one.id === edited.id ? edited : one)))
  if (hsPresetObj().id === edited.id) void applyPreset()
}

/** Resolves to whether the preset was deleted, after asking the person. */
export const hsPresetExcluir = async ({ id }: HarnessPreset) => {
  if (!(await askConfirmation(t('Excluir este preset?'), t('Excluir'), true))) return false
  const isInUse = hsPresetObj().id === id
  hsPresetsCustomSalvar(hsPresetsCustom().filter(one => one.id !== id))
  if (isInUse) void hsPresetUsar('standard')
  return true
}
