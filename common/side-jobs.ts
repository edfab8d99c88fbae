import * as v from 'valibot'
import { ModelFields } from './completions'
import { exactText } from './field'
import { jsonIn } from './json'
import { jsonLanguageRule, LANGUAGES, type Language } from './reply-language'
import { route } from './route'
import { beginning } from './text'
import { withoutThoughts } from './thoughts'
import { metaFormat, readMeta, type ThreadMeta } from './thread-meta'

/** How many characters of a conversation a model reads to name it. */
export const NAMING_CHARS = 2500
/** How many characters of a prompt and its reply a model reads to sum them up in one sentence. */
export const PROMPT_CHARS = 300
export const REPLY_CHARS = 2000
/** How many characters of each rated reply a model reads to learn what the person likes. */
export const RATED_CHARS = 300
/** The longest summary of a thread, in characters. */
export const SUMMARY_CHARS = 6000
/** Characters that are added to a summary at once: a long conversation is summed up piece by piece. */
export const SUMMARY_STEP_CHARS = 40_000

const jobs = [
  /** Names a thread after its first messages. */
  v.object({ job: v.literal('name'), said: exactText(NAMING_CHARS) }),
  /** Sums up a reply in one sentence. */
  v.object({ job: v.literal('sentence'), asked: exactText(PROMPT_CHARS), reply: exactText(REPLY_CHARS) }),
  /** Adds new messages to a thread's summary. */
  v.object({ job: v.literal('summary'), before: exactText(SUMMARY_CHARS), added: exactText(SUMMARY_STEP_CHARS) }),
  /** Learns from a person's star ratings how they like to be answered. */
  v.object({
    job: v.literal('style'),
    rated: v.pipe(
      v.array(v.object({ stars: v.pipe(v.number(), v.minValue(1), v.maxValue(5)), reply: exactText(RATED_CHARS) })),
      v.maxLength(20),
    ),
  }),
] as const

/**
 * Background jobs that a model does for a conversation. A few are free with each prompt. So that nobody can use them for free
 * prompts, the service writes the question itself, and returns only the part of the answer that the job is for.
 */
export const SideJob = v.variant('job', jobs)
export type SideJob = v.InferOutput<typeof SideJob>
type JobInput<Job extends SideJob['job']> = Extract<SideJob, { job: Job }>

const ratingGroup = (title: string, rated: JobInput<'style'>['rated']) =>
  rated.length ? `=== ${title} ===\n${rated.map(({ stars, reply }) => `[${stars}/5] "${reply}"`).join('\n')}\n\n` : ''

const GROUPS: [title: string, least: number, most: number][] = [
  ['Respostas BEM avaliadas (4-5 estrelas)', 4, 5],
  ['Respostas MAL avaliadas (1-2 estrelas)', 1, 2],
  ['Respostas medianas (3 estrelas)', 3, 3],
]

const questions: { [Job in SideJob['job']]: (input: JobInput<Job>, language: Language) => string } = {
  name: ({ said }, language) =>
    `Com base na conversa abaixo, crie um título curto (no máximo 5 palavras), uma descrição de uma frase e de 2 a 4 tags que resumam o assunto.\n${metaFormat(
      'título curto',
      'tag curta em minúsculas, sem #',
    )}\n\nConversa:\n${said}${jsonLanguageRule(language)}`,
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
        ratingGroup(
          title,
          rated.filter(({ stars }) => stars >= least && stars <= most),
        ),
    ).join(
      '',
    )}Responda SOMENTE com JSON válido, nesta forma:\n{"diretriz": "instruções no imperativo sobre como responder para agradar esta pessoa, em no máximo 90 palavras, sem mencionar estrelas nem avaliações"}`,
}

/** The result of each job. */
export interface SideJobResults {
  /** Null if the model's answer can't be read. */
  name: ThreadMeta | null
  sentence: string
  summary: string
  /** Empty if the model's answer can't be read. */
  style: string
}

const readers: { [Job in keyof SideJobResults]: (answer: string) => SideJobResults[Job] } = {
  name: readMeta,
  sentence: answer => answer.trim().slice(0, 300),
  summary: answer => beginning(answer.trim(), SUMMARY_CHARS),
  style(answer) {
    const { diretriz } = jsonIn(answer) ?? {}
    return typeof diretriz === 'string' ? diretriz.trim().slice(0, 900) : ''
  },
}

export const sideJobPrompt = <Job extends SideJob['job']>(input: JobInput<Job>, language: Language): string =>
  questions[input.job as Job](input, language)

/** Reads the result of a job from the model's answer. */
export const sideJobResult = <Job extends SideJob['job']>(job: Job, answer: string): SideJobResults[Job] =>
  readers[job](withoutThoughts(answer))

export const sideJob = route('/chat/aside', {
  ...ModelFields,
  provider: v.string(),
  effort: v.optional(v.picklist(['low', 'medium', 'high']), 'high'),
  language: v.picklist(LANGUAGES),
  /** Today's date where the person is, since the conversation may speak of "tomorrow". */
  today: v.pipe(v.string(), v.isoDate()),
  /** People outside the organisation will read the result, so its own instructions are left out. */
  forOthers: v.optional(v.boolean()),
  aside: SideJob,
}).answers<{ done: SideJobResults[keyof SideJobResults] }>()
