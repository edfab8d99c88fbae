import type { ModelMessage } from '../../common/chat'
import { textOf } from './message'

/** The texts of the demonstration's plan, by language. `{subject}` is what the request is about. */
export const PLANS = {
  pt: {
    approach:
      'Plano de demonstração, feito por regras: olhar "{subject}" por três lados e juntar tudo em uma decisão. Edite o que quiser antes de executar.',
    branches: [
      ['Objetivo', 'O que "{subject}" precisa entregar, e para quem.'],
      ['Caminhos', 'As opções possíveis, com o custo e o prazo de cada uma.'],
      ['Riscos', 'O que pode dar errado e como perceber cedo.'],
    ],
    questions: ['Como saberemos que deu certo?', 'Quem decide, e até quando?'],
    steps: ['Escrever o objetivo em uma frase', 'Comparar duas opções', 'Marcar a data da decisão'],
  },
  en: {
    approach:
      'A demonstration plan, made by rules: look at "{subject}" from three sides and bring it together in one decision. Edit whatever you like before running it.',
    branches: [
      ['Goal', 'What "{subject}" has to deliver, and for whom.'],
      ['Ways', 'The possible options, with the cost and time of each.'],
      ['Risks', 'What may go wrong, and how to notice it early.'],
    ],
    questions: ['How will we know that it worked?', 'Who decides, and by when?'],
    steps: ['Write the goal in one sentence', 'Compare two options', 'Set the date of the decision'],
  },
  es: {
    approach:
      'Plan de demostración, hecho con reglas fijas: analizar "{subject}" desde tres ángulos y reunirlo todo en una decisión. Edita lo que quieras antes de ejecutarlo.',
    branches: [
      ['Objetivo', 'Qué tiene que entregar "{subject}", y para quién.'],
      ['Caminos', 'Las opciones posibles, con el precio y el plazo de cada una.'],
      ['Riesgos', 'Qué puede salir mal y cómo notarlo pronto.'],
    ],
    questions: ['¿Cómo sabremos que funcionó?', '¿Quién decide, y para cuándo?'],
    steps: ['Escribir el objetivo en una frase', 'Comparar dos opciones', 'Fijar la fecha de la decisión'],
  },
  ru: {
    approach:
      'Демонстрационный план, составленный по правилам: посмотреть на «{subject}» с трёх сторон и свести всё к одному решению. Перед выполнением измените что угодно.',
    branches: [
      ['Цель', 'Что должно дать «{subject}» и кому.'],
      ['Пути', 'Возможные варианты, стоимость и срок каждого.'],
      ['Риски', 'Что может пойти не так и как заметить это рано.'],
    ],
    questions: ['Как мы поймём, что получилось?', 'Кто решает и к какому сроку?'],
    steps: ['Записать цель одной фразой', 'Сравнить два варианта', 'Назначить дату решения'],
  },
  zh: {
    approach: '按规则生成的演示计划：从三个方面看“{subject}”，再汇总成一个决定。执行前可以随意修改。',
    branches: [
      ['目标', '“{subject}”要交付什么，为谁交付。'],
      ['途径', '可行的方案，以及各自的成本和时间。'],
      ['风险', '哪里可能出错，怎样尽早发现。'],
    ],
    questions: ['怎样才算成功？', '由谁决定，什么时候决定？'],
    steps: ['用一句话写下目标', '比较两个方案', '定下决定的日期'],
  },
}

/** Whether the page wants a plan in place of an answer. */
export const wantsPlan = (messages: ModelMessage[]) =>
  messages.some(message => message.role === 'system' && textOf(message).includes('MODO ESTRUTURA'))

/** A plan, as the JSON that the page reads. If the request names a branch of the previous plan, the new one goes into that. */
export const planFor = (words: typeof PLANS.pt, subject: string, prompt: string, instructions: ModelMessage[]) => {
  const fill = (text: string) => text.replaceAll('{subject}', subject)
  const knownBranches = instructions.flatMap(
    message =>
      textOf(message)
        .match(/^Temas\/ramos já mapeados: (.+)\.$/m)?.[1]
        .split(', ') ?? [],
  )
  return JSON.stringify({
    resumo: fill(words.approach),
    tema: knownBranches.find(name => prompt.toLowerCase().includes(name.toLowerCase())) ?? '',
    ramos: words.branches.map(([nome, detalhe]) => ({ nome, detalhe: fill(detalhe) })),
    perguntas: words.questions,
    passos: words.steps,
  })
}
