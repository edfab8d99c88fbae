import { expect, test, vi } from 'vitest'
import { clock } from '../kernel/clock'
import { fmtDateTime } from '../kernel/language'
import { type ChatMessage, newMessage } from '../threads/message'
import { wholeThread } from '../threads/thread'
import { estruturaDeDados, type StructurePlan } from './plan'
import { estruturasDaThread, type Step, trilhaMermaid, trilhaTemaLink } from './trail'
import { montarTrilhaMarkdown } from './trail-markdown'
import { montarTrilhaHTML } from './trail-page'

const plan = (fields: Partial<StructurePlan>, names: string[] = []): ChatMessage =>
  newMessage({
    role: 'ai',
    isHtml: true,
    estrutura: estruturaDeDados({ resumo: 'Por partes', ramos: names.map(nome => ({ nome })), ...fields }),
  })
const said = (content: string, role = 'user') => newMessage({ role, content })
const steps = (...messages: ChatMessage[]) => estruturasDaThread(wholeThread({ id: 1, messages }).messages)

test.each([
  ['a topic, whatever its case and accents', { tema: 'tecnico' }, 'Técnico'],
  ['a part of a branch’s name', { tema: 'Risco' }, 'Riscos financeiros'],
  ['a short name that the model gave', { tema: 'UX' }, 'UX'],
  ['what the request names first', { prompt: 'aprofundar o técnico antes dos Riscos financeiros' }, 'Técnico'],
  ['nothing if only the request has its short name', { prompt: 'melhorar a UX' }, undefined],
  ['nothing if it is about another subject', { tema: 'Férias', prompt: 'planejar as férias' }, undefined],
])('a plan is linked to an earlier branch by %s', (_, fields, branch) => {
  const trail = steps(plan({}, ['UX', 'Riscos financeiros', 'Técnico']), plan(fields))
  const link = trilhaTemaLink(trail, 1)
  expect(link && trail[link.step].ramos[link.branch].nome).toBe(branch)
})

test('the answer to the first run of a plan is its result', () => {
  const run = said('▶️ Executar análise completa')
  const result = (...after: ChatMessage[]) => steps(plan({}), ...after)[0].resultado
  expect(result(run, said('Feito.[[RESUMO]]Pronto.[[/RESUMO]]', 'ai'), run, said('De novo', 'ai'))).toBe(
    'Feito.Pronto.',
  )
  expect(result(said('Outro assunto'), said('Sim', 'ai'), run, said('Tarde', 'ai'))).toBe('')
  expect(result(plan({}), run, said('Do outro plano', 'ai'))).toBe('')
  const [first, second] = [plan({}), plan({})]
  const runOf = ({ mid }: ChatMessage) => ({ ...said('▶️ '), runs: { mid, executado: 'completa' } })
  const trail = steps(first, second, runOf(first), said('Do primeiro', 'ai'), runOf(second), said('Do segundo', 'ai'))
  expect(trail[1].resultado).toBe('Do segundo')
  const long = result(run, said(`\`\`\`js\n${'x'.repeat(9000)}\n\`\`\``, 'ai'))
  expect(long).toMatch(/^```js\nx{7994}\n```\n\[... truncado\]$/)
})

test('the flowchart connects the plans by branches and decisions', () => {
  const trail = steps(
    plan({ prompt: 'Lançar "o app"\n%%{init: {}}%%', executado: 'ramo: Riscos' }, ['Riscos']),
    plan({ prompt: 'Férias' }, ['`npm', '']),
    plan({ tema: 'riscos', resumo: '' }),
    plan({ tema: 'riscos' }),
  )
  expect(trilhaMermaid(trail)).toBe(`graph TD
  E1["E1 · Lançar  o app   {init: {}}"]
  E1R1(["Riscos"])
  E1 --- E1R1
  E2["E2 · Férias"]
  E1 -->|"ramo: Riscos"| E2
  E2R1(["npm"])
  E2 --- E2R1
  E2R2(["Ramo"])
  E2 --- E2R2
  E3["E3 · Por partes"]
  E1R1 -->|"aprofunda"| E3`)
})

test('HTML in texts of people and models stays text in the exported page', () => {
  const bad = '<img src=x onerror=alert(1)>'
  const everywhere = { prompt: bad, resumo: bad, perguntas: [bad], passos: [bad], executado: `ramo: ${bad}`, tema: bad }
  const trail: Step[] = steps(
    plan(everywhere, [bad]),
    said('▶️ '),
    said(`${bad}\n\n\`\`\`\n${bad}`, 'ai'),
    plan(everywhere, [bad]),
  )
  const page = montarTrilhaHTML(bad, trail)
  expect(page).toContain('&lt;img src=x')
  expect(page).not.toMatch(/<(?:img|script)/)
  expect(montarTrilhaMarkdown('', trail)).toContain(`- Thread: sem título\n`)
})

test.each([montarTrilhaMarkdown, montarTrilhaHTML])(
  'an exported trail is dated right by a clock that is hours fast',
  write => {
    const present = Date.UTC(2026, 11, 30, 12)
    vi.useFakeTimers({ now: present + 5 * 3_600_000 })
    clock.offset = -5 * 3_600_000
    const text = write('Diário', [])
    clock.offset = 0
    vi.useRealTimers()
    expect(text).toContain(fmtDateTime(present))
  },
)
