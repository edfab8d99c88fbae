import { beforeEach, expect, test } from 'vitest'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newMessage } from '../threads/message'
import { type Thread, wholeThread } from '../threads/thread'
import { SKILLS_BUILTIN, type Skill } from './catalogue'
import { skillsIn } from './file'
import { skillsDiretivaParaAnalise, skillsTextoParaPrompt } from './prompt'
import { skillsNormalizar, skillsTodas } from './store'

const skill = (nome: string, fields: Partial<Skill> = {}) =>
  skillsNormalizar({ id: `sk_${nome}`, nome, instrucoes: `Siga ${nome}.`, ...fields })!

const threadWith = (...roles: string[]) =>
  wholeThread({ messages: roles.map(role => newMessage({ role, content: role })) })

beforeEach(() => {
  Object.assign(state, { _skillsLista: [], _skillsPrefs: {}, _skillsExtras: {} })
})

test('built-in skills are off at first, and the person’s own are on', () => {
  state._skillsLista = [skill('a'), skill('b')]
  state._skillsPrefs = { sk_b: false, builtin_decisao: true }
  expect(skillsTodas().flatMap(({ id, ativa }) => (ativa ? id : []))).toEqual(['builtin_decisao', 'sk_a'])
  expect(SKILLS_BUILTIN).toHaveLength(9)
})

test.each<[string, Partial<Skill>, boolean, boolean]>([
  ['for plans', { contexto: 'estrutura' }, true, false],
  ['for answers', { contexto: 'analise' }, false, true],
  ['in a context that only a newer version knows', { contexto: 'outro' as 'ambos' }, true, true],
  ['without instructions', { instrucoes: ' ' }, false, false],
])('where a skill applies: %s', (_, fields, plans, answers) => {
  state._skillsLista = [skill('a', fields)]
  expect([!!skillsTextoParaPrompt('estrutura'), !!skillsTextoParaPrompt('analise')]).toEqual([plans, answers])
})

test('answers that others read too don’t follow the person’s skills', () => {
  state._skillsLista = [skill('a')]
  const thread = Object.assign(threadWith('user', 'ai'), { skillsJaUsadas: true, skillsUsadasNomes: ['b'] })
  services.coop = { isReadByOthers: () => true } as unknown as typeof services.coop
  expect(skillsTextoParaPrompt('analise', thread)).toBeUndefined()
  delete services.coop
  expect(skillsTextoParaPrompt('analise', thread)).toContain('Siga a.')
})

test('requests build on the answers above with skills, and say when skills were switched off', () => {
  const thread: Thread = threadWith('user', 'ai')
  const ask = () => {
    thread.messages.push(newMessage({ role: 'user', content: 'Pedido' }))
    return skillsTextoParaPrompt('analise', thread)
  }
  const answer = (fields = {}) => thread.messages.push(newMessage({ role: 'ai', content: 'Análise', ...fields }))
  expect(ask()).toBeUndefined()
  state._skillsPrefs = { builtin_juridico: true }
  state._skillsExtras = { builtin_juridico: 'com viés em leis do Canadá' }
  const first = ask()
  expect(first).toContain('## Skill: Revisão jurídica\nObserve')
  expect(first).toContain('ACRÉSCIMO DA PESSOA (vale junto com esta skill): com viés em leis do Canadá')
  answer({ failure: 'Análise' })
  expect(ask()).toBe(first)
  answer({ inactive: true })
  expect(ask()).toBe(first)
  answer()
  // The answer to the same prompt may come in several parts.
  expect(skillsTextoParaPrompt('analise', thread)).toBe(first)
  expect(ask()).toContain('EVOLUÇÃO')
  // An earlier prompt is answered again.
  expect(skillsTextoParaPrompt('analise', thread, thread.messages[0])).toBe(first)
  expect(skillsDiretivaParaAnalise('analise')).not.toContain('EVOLUÇÃO')

  state._skillsPrefs = { builtin_juridico: true, builtin_decisao: true }
  const joined = SKILLS_BUILTIN.find(({ id }) => id === 'builtin_decisao')!.nome
  expect(ask()).toContain(`ENTRARAM AGORA: ${joined}.`)
  answer()
  expect(ask()).not.toContain('ENTRARAM AGORA')

  state._skillsPrefs = {}
  expect(ask()).toMatch(/^SKILLS DESATIVADAS.*\(Revisão jurídica, Foco em decisão\)/)
})

test('threads from older versions only say which skills their latest request had', () => {
  state._skillsLista = [skill('a')]
  const thread = Object.assign(threadWith('user', 'ai', 'user'), { skillsJaUsadas: true, skillsUsadasNomes: ['a'] })
  // A prompt may need several requests.
  for (const _ of [1, 2]) expect(skillsTextoParaPrompt('analise', thread)).toContain('EVOLUÇÃO')
})

test('a skills file is a list, or an object with one', () => {
  expect(skillsIn('[{"nome":"a"}]')).toEqual(skillsIn('{"tipo":"x","skills":[{"nome":"a"}]}'))
  expect(skillsIn('{}')).toEqual([])
  for (const text of ['{', 'null', '{"skills":"a"}', '']) expect(() => skillsIn(text)).toThrow()
})
