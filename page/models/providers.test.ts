import { beforeEach, expect, test, vi } from 'vitest'
import type { ModelProvider } from '../../common/models'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import '../threads/thread'
import { aplicarCatalogoLocal } from './local-server'
import { aiModo } from './modes'
import { aplicarLlmProviders, clearCatalogo, getCurrentModel, modeloCatalogoValido } from './providers'
import { readFeatures } from './registry'
import { localChannel } from './settings'

vi.mock('../kernel/toast', () => ({ coopToast: vi.fn() }))

beforeEach(() => {
  vi.stubGlobal('document', { hidden: true })
  vi.mocked(coopToast).mockClear()
  clearCatalogo(true)
  Object.assign(state, { threads: [], activeThreadId: null })
})

test('an invalid record of the registry is left out, and the others stay', () => {
  const good = { id: 'a', models: ['m'] }
  const llmProviders = [good, { label: 'no id' }, { id: 'local' }, { id: 'b', models: 'm' }, null, { id: 'c' }]
  expect(readFeatures({ features: {}, llmProviders })?.llmProviders).toEqual([good, { id: 'c' }])
  for (const answer of [null, [], {}, { features: [], llmProviders: [] }, { features: {}, llmProviders: {} }]) {
    expect(readFeatures(answer)).toBeNull()
  }
})

test.each<[string, object, string, string]>([
  ['a listed one stays', { models: ['a', 'b'] }, 'b', 'b'],
  ['one that is not listed gives way to the default', { models: ['a', 'b'], defaultModel: 'b' }, 'x', 'b'],
  ['a default that is not listed gives way to the first', { models: ['a', 'b'], defaultModel: 'y' }, 'x', 'a'],
  ['records may hold their models as objects', { models: [{ id: 'a' }, {}, 'b'] }, 'b', 'b'],
  ['one that is missing in an incomplete list stays', { models: ['a'], modelsComplete: false }, 'x', 'x'],
  [
    'one that was removed from an incomplete list gives way to the next',
    { models: ['x', 'a'], modelsComplete: false, defaultModel: 'x', modelUpdate: { removed: ['x'] } },
    'x',
    'a',
  ],
  ['without any list the default serves', { defaultModel: 'd' }, '', 'd'],
  ['nothing to choose from', {}, '', ''],
])('the model to use: %s', (_, record, chosen, expected) => {
  expect(modeloCatalogoValido({ id: 'api', ...record } as ModelProvider, chosen)).toBe(expected)
})

const chat = (id: string, more: Partial<ModelProvider> = {}) =>
  ({ id, models: [`${id}-1`, `${id}-2`], ...more }) as ModelProvider

interface Case {
  /** Registries that arrive one after the other. */
  registries: ModelProvider[][]
  /** What the person does before the last one arrives. */
  meanwhile?: () => void
  provider: string
  model?: string
  /** Whether a toast says that the selected model is gone. */
  told?: boolean
}
const select =
  (provider: string, model = '') =>
  () => {
    state.currentProviderId = provider
    state.currentModelId = model
    state.catalogoLocalAutomatico = false
  }
test.each<[string, Case]>([
  ['the first is the default', { registries: [[chat('a'), chat('b')]], provider: 'prov_a', model: 'a-1' }],
  ['one marked as the default', { registries: [[chat('a'), chat('b', { isDefault: true })]], provider: 'prov_b' }],
  [
    'inactive ones and those of other kinds are not on offer',
    {
      registries: [[chat('a', { active: false }), chat('b', { kind: 'code' }), chat('c', { kind: 'image' })]],
      provider: 'prov_local',
    },
  ],
  ['a local channel that nobody chose gives way', { registries: [[], [chat('a')]], provider: 'prov_a' }],
  [
    'a local channel that the person chose stays',
    { registries: [[], [chat('a')]], meanwhile: select('prov_local'), provider: 'prov_local' },
  ],
  [
    'a choice survives a new registry',
    {
      registries: [
        [chat('a'), chat('b')],
        [chat('c'), chat('b')],
      ],
      meanwhile: select('prov_b', 'b-2'),
      provider: 'prov_b',
      model: 'b-2',
    },
  ],
  [
    'a removed API gives way to the default',
    {
      registries: [[chat('a'), chat('b')], [chat('a')]],
      meanwhile: select('prov_b', 'b-2'),
      provider: 'prov_a',
      model: 'a-1',
      told: true,
    },
  ],
  [
    'a Vault thread stays local',
    {
      registries: [[chat('a')], [chat('a'), chat('b')]],
      meanwhile: () => Object.assign(state, { threads: [{ id: 1, kind: 'cofre' }], activeThreadId: 1 }),
      provider: 'prov_local',
    },
  ],
])('what is selected: %s', (_, { registries, meanwhile, provider, model, told = false }) => {
  const last = registries.at(-1)!
  for (const registry of registries.slice(0, -1)) aplicarLlmProviders(registry)
  meanwhile?.()
  aplicarLlmProviders(last)
  expect(state.currentProviderId).toBe(provider)
  if (model) expect(getCurrentModel()).toBe(model)
  expect(state.localSettings.providers.at(-1)?.provider).toBe('local')
  expect(vi.mocked(coopToast).mock.calls.length > 0).toBe(told)
})

test('a kind of work uses the first choice of person, organisation and platform, if it still exists', () => {
  state.aiModosRaw = {
    user: { analise: { p: '', m: '' }, estrutura: { p: 'gone', m: 'x' } },
    org: { analise: { p: 'a', m: 'old' }, codigo: { p: 'a', m: '' } },
    platform: { analise: { p: 'b', m: '' }, estrutura: { p: 'b', m: '' } },
  }
  aplicarLlmProviders([chat('a'), chat('b')])
  expect(aiModo('analise')).toEqual({ p: 'a', m: 'a-1' })
  expect(aiModo('codigo')).toEqual({ p: 'a', m: '' })
  expect(aiModo('estrutura')).toEqual({ p: '', m: '' })
  expect(aiModo('texto')).toEqual({ p: '', m: '' })
})

test('a missing local model is only reported if the local server had offered it before', () => {
  state.localSettings.providers = [localChannel()]
  const listed = (...models: string[]) => {
    getCurrentModel()
    aplicarCatalogoLocal('http://localhost:11434', models)
    return [state.currentModelId, vi.mocked(coopToast).mock.calls.length]
  }
  expect(listed('a', 'b')).toEqual(['a', 0])
  expect(listed('b')).toEqual(['b', 1])
})

test('a local server’s default model is one for chats, and the others stay on offer', () => {
  const local = localChannel()
  state.localSettings.providers = [local]
  aplicarCatalogoLocal('http://localhost:1234', [
    'text-embedding-nomic-embed-text-v1.5',
    'qwen3-image-prompts',
    'qwen3',
  ])
  expect(getCurrentModel()).toBe('qwen3')
  expect(local.models).toContain('qwen3-image-prompts')
})
