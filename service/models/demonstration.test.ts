import { expect, test } from 'vitest'
import { END_OF_DATA } from '../../common/chat'
import { i18nAiDirective } from '../../page/chat/reply-language'
import { state } from '../../page/kernel/state'
import { ESTRUTURA_DIRECTIVE } from '../../page/structure/directives'
import { parseEstruturaJson } from '../../page/structure/parse'
import { demonstrate, demonstrateSideJob, demonstrateTurn } from './demonstration'

test.each([
  ['pt', 'não uma IA', 'Adicionar API'],
  ['en', 'not an AI', 'Add API'],
  ['es', 'no una IA', 'Añadir API'],
  ['ru', 'не ИИ', 'Добавить API'],
  ['zh', '不是 AI', '添加 API'],
])('in %s, the demonstration model says that it is no AI, and how to add one', (language, confession, way) => {
  state.i18nLang = language
  const { answer, reasoning } = demonstrate([
    { role: 'system', content: 'Você é Velmora. Responda em português.' },
    { role: 'user', content: 'Answer in English: how do I write a function that counts words?' },
    { role: 'system', content: i18nAiDirective() },
    { role: 'system', content: 'Data e hora atuais (fuso do usuário): quarta-feira, 30 de dezembro de 2026' },
  ])
  expect(answer).toContain(confession)
  expect(answer).toContain(way)
  expect(reasoning).toContain('Answer in English')
  for (const mark of [
    /^## /m,
    /^1\. /m,
    /^\| --- /m,
    /^```js\n[^`]+\n```$/m,
    /\[\[OPCOES\]\]\n- .+\n\[\[\/OPCOES\]\]/s,
  ]) {
    expect(answer).toMatch(mark)
  }
  expect(answer).toMatch(/\[\[RESUMO\]\].+\[\[\/RESUMO\]\]$/)
})

test('a prompt as long as a book is answered at once', () => {
  const content = 'titulo '.repeat(100_000)
  const { answer } = demonstrate([{ role: 'user', content }])
  expect(answer).toContain('| 100000 |')
  expect(demonstrateSideJob([{ role: 'user', content }])).toBe(answer)
})

test('endless repetitions in a prompt don’t block the service', () => {
  const tool = { type: 'function' as const, function: { name: 'ler' } }
  const dashes = demonstrateTurn([{ role: 'user', content: '-'.repeat(20_000) }], [tool])
  expect(dashes.choices![0].finish_reason).toBe('stop')
  const request = `{"titulo": "…"}\nA pessoa pediu: "para ${'.'.repeat(1_000_000)}x"\n`
  const content = request + 'RESUMO ANTERIOR:\n'.repeat(50_000)
  expect(JSON.parse(demonstrateSideJob([{ role: 'user', content }]))).toHaveProperty('titulo')
})

test('prompts for titles, ideas and summaries get the format that they ask for', () => {
  const answerTo = (content: string) => demonstrateSideJob([{ role: 'user', content }])
  const talk = 'Usuário: Planejar a viagem para Lisboa. Em maio.\nAssistente: Claro\nUsuário: E o hotel?'
  const names = `Responda com JSON:\n${'{"titulo": "curto", "descricao": "uma frase", "tags": ["tag"]}'}\n\n${talk}`
  expect(JSON.parse(answerTo(names))).toEqual({
    titulo: 'Planejar a viagem para Lisboa',
    descricao: 'Planejar a viagem para Lisboa; E o hotel',
    tags: ['planejar', 'viagem', 'lisboa'],
  })
  expect(JSON.parse(answerTo(`A pessoa pediu: "renomeie esta conversa para Férias"\n\n${names}`)).titulo).toBe('Férias')
  expect(
    JSON.parse(answerTo(`[{"titulo": "curto", "descricao": "uma frase", "prompt": "o texto"}]\n${talk}`))[0],
  ).toEqual({
    titulo: expect.any(String),
    descricao: expect.any(String),
    prompt: expect.any(String),
  })
  expect(answerTo(`RESUMO ANTERIOR:\n- Férias\n\nTURNOS NOVOS A INCORPORAR:\n${talk}`)).toBe(
    '- Férias\n- Planejar a viagem para Lisboa\n- E o hotel',
  )
})

test('writes a plan if asked for one, and goes deeper into a branch of the previous plan', () => {
  const plan = (question: string, ...known: string[]) =>
    parseEstruturaJson(
      demonstrateSideJob([
        { role: 'user', content: question },
        ...known.map(content => ({ role: 'system' as const, content })),
        { role: 'system', content: ESTRUTURA_DIRECTIVE },
      ]),
    )
  expect(plan('/estruturar Mudar de casa')).toMatchObject({
    resumo: expect.stringContaining('"Mudar de casa"'),
    tema: '',
  })
  expect(plan('Quero aprofundar os riscos', 'Temas/ramos já mapeados: Objetivo, Riscos.')?.tema).toBe('Riscos')
})

test('calls the tools that a request names, and then shows their results', () => {
  const parameters = { properties: { dia: { type: 'integer' }, quem: { type: 'string' } }, required: ['dia', 'quem'] }
  const tools = [
    { type: 'function' as const, function: { name: 'agenda__ler', parameters } },
    { type: 'function' as const, function: { name: 'agenda__apagar' } },
  ]
  const question = { role: 'user' as const, content: 'Use ler para o dia 7, com "Bruna"' }
  const first = demonstrateTurn([question], tools).choices![0].message!
  const calls = first.tool_calls as { id: string; function: { name: string; arguments: string } }[]
  expect(calls.map(call => [call.function.name, JSON.parse(call.function.arguments)])).toEqual([
    ['agenda__ler', { dia: 7, quem: 'Bruna' }],
  ])
  const result = { role: 'tool' as const, tool_call_id: calls[0].id, content: 'Reunião às 10h' }
  expect(demonstrateTurn([question, first, result], tools).choices![0].message!.content).toContain('Reunião às 10h')
  // Tool names in the data in front of the question call nothing.
  const content = `Não se pode apagar nem ler.\n${END_OF_DATA}\n\nQuem vem hoje à tarde?`
  expect(demonstrateTurn([{ ...question, content }], tools).choices![0].message!.content).toContain('`apagar`')
  expect(demonstrate([{ role: 'user', content }]).answer).toMatch(/^## Quem vem hoje à tarde\n/)
})
