import * as v from 'valibot'
import { Wanted } from './completions'
import { exactText } from './field'
import { jsonIn } from './json'
import { META_FORM, type Meta, readMeta } from './names'
import { LANGUAGES, type Language, valuesIn } from './reply-language'
import { route } from './route'
import { withoutThoughts } from './thoughts'

/** How many characters of a conversation a model reads to name it. */
export const BEGINNING = 2500
/** How many characters of a prompt and its reply a model reads to sum them up in one sentence. */
export const PROMPT = 300
export const REPLY = 2000
export const RATED = 300
/** The longest summary of a thread, in characters. */
export const SUMMARY = 6000
/** Characters that are added to a summary at once: a long conversation is summed up piece by piece. */
export const STRETCH = 40_000

const jobs = [
  /** Names a thread after its first messages. */
  v.object({ job: v.literal('name'), said: exactText(BEGINNING) }),
  /** Sums up a reply in one sentence. */
  v.object({ job: v.literal('sentence'), asked: exactText(PROMPT), reply: exactText(REPLY) }),
  /** Adds new messages to a thread's summary. */
  v.object({ job: v.literal('summary'), before: exactText(SUMMARY), added: exactText(STRETCH) }),
  /** Learns from a person's star ratings how they like to be answered. */
  v.object({
    job: v.literal('style'),
    rated: v.pipe(
      v.array(v.object({ stars: v.pipe(v.number(), v.minValue(1), v.maxValue(5)), reply: exactText(RATED) })),
      v.maxLength(20),
    ),
  }),
] as const

/**
 * Background jobs that a model does for a conversation. A few are free with each prompt. So that nobody can use them for free
 * prompts, the service writes the question itself, and returns only the part of the answer that the job is for.
 */
export const Aside = v.variant('job', jobs)
export type Aside = v.InferOutput<typeof Aside>
type Told<Job extends Aside['job']> = Extract<Aside, { job: Job }>

const group = (title: string, rated: Told<'style'>['rated']) =>
  rated.length ? `=== ${title} ===\n${rated.map(({ stars, reply }) => `[${stars}/5] "${reply}"`).join('\n')}\n\n` : ''

const GROUPS: [title: string, least: number, most: number][] = [
  ['Respostas BEM avaliadas (4-5 estrelas)', 4, 5],
  ['Respostas MAL avaliadas (1-2 estrelas)', 1, 2],
  ['Respostas medianas (3 estrelas)', 3, 3],
]

const questions: { [Job in Aside['job']]: (told: Told<Job>, language: Language) => string } = {
  name: ({ said }, language) =>
    `Com base na conversa abaixo, crie um título curto (no máximo 5 palavras), uma descrição de uma frase e de 2 a 4 tags que resumam o assunto.\n${META_FORM(
      'título curto',
      'tag curta em minúsculas, sem #',
    )}\n\nConversa:\n${said}${valuesIn(language)}`,
  sentence: ({ asked, reply }) =>
    `Resuma em UMA frase curta (no máximo 20 palavras) o que a resposta abaixo entregou, como um resumo corrido do que foi respondido, para a pessoa acompanhar. Devolva só a frase, sem marcadores, aspas ou tópicos.\n\n${
      asked && `Pedido do usuário: ${asked}\n\n`
    }Resposta da IA:\n${reply}`,
  summary: ({ before, added }) =>
    `Você mantém o registro de contexto de uma conversa que continua. Escreva um resumo DETALHADO e fiel: incorpore os turnos novos ao resumo anterior e mantenha tudo o que ainda importa (objetivo da conversa, decisões, fatos e números, nomes, arquivos, links e trechos de código, preferências declaradas, pendências e próximos passos, perguntas em aberto). Acrescente o que é novo; retire só o que ficou obsoleto ou foi contradito. Não invente nada. Responda SOMENTE com o novo resumo, em tópicos curtos, no idioma da conversa, sem introdução nem comentário sobre a tarefa.\n\n${
      before && `RESUMO ANTERIOR:\n${before}\n\n`
    }TURNOS NOVOS A INCORPORAR:\n${added}`,
  style: ({ rated }) =>
    `Uma pessoa avaliou com estrelas as respostas de um assistente de IA (1 = péssima, 5 = excelente). Analise os padrões do que ela gosta e do que rejeita: tom, tamanho, formato, uso de listas, emojis, exemplos e nível técnico.\n\n${GROUPS.map(
      ([title, least, most]) =>
        group(
          title,
          rated.filter(({ stars }) => stars >= least && stars <= most),
        ),
    ).join(
      '',
    )}Responda SOMENTE com JSON válido, nesta forma:\n{"diretriz": "instruções no imperativo sobre como responder para agradar esta pessoa, em no máximo 90 palavras, sem mencionar estrelas nem avaliações"}`,
}

/** The result of each job. */
export interface Done {
  /** Null if the model's answer can't be read. */
  name: Meta | null
  sentence: string
  summary: string
  /** Empty if the model's answer can't be read. */
  style: string
}

const readers: { [Job in keyof Done]: (answer: string) => Done[Job] } = {
  name: readMeta,
  sentence: answer => answer.trim().slice(0, 300),
  summary: answer => answer.trim().slice(0, SUMMARY),
  style(answer) {
    const { diretriz } = jsonIn(answer) ?? {}
    return typeof diretriz === 'string' ? diretriz.trim().slice(0, 900) : ''
  },
}

export const questionOf = <Job extends Aside['job']>(told: Told<Job>, language: Language): string =>
  questions[told.job as Job](told, language)

/** Reads the result of a job from the model's answer. */
export const doneIn = <Job extends Aside['job']>(job: Job, answer: string): Done[Job] =>
  readers[job](withoutThoughts(answer))

export const askAside = route('/chat/aside', {
  ...Wanted,
  provider: v.string(),
  effort: v.optional(v.picklist(['low', 'medium', 'high']), 'high'),
  language: v.picklist(LANGUAGES),
  /** Today's date where the person is, since the conversation may speak of "tomorrow". */
  today: v.pipe(v.string(), v.isoDate()),
  /** People outside the organisation will read the result, so its own instructions are left out. */
  forOthers: v.optional(v.boolean()),
  aside: Aside,
}).answers<{ done: Done[keyof Done] }>()
