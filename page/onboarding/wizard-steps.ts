/** The answers of a new account. Choices are stored as their Portuguese texts, in every language. */
export interface Answers {
  nickname: string
  role: string
  /** In the order in which they were picked. */
  goal: string[]
}

interface Question {
  field: keyof Answers
  ask: string
  note?: string
  /** Absent: the answer is typed. */
  choices?: string[]
}

/** The steps of the wizard. The texts are Portuguese, and translated when shown. */
export const WIZARD: { name: string; questions: Question[] }[] = [
  {
    name: 'Perfil',
    questions: [
      {
        field: 'nickname',
        ask: 'Como gostaria de ser chamado(a)?',
        note: 'Usamos esse nome na interface e nas respostas da IA.',
      },
      {
        field: 'role',
        ask: 'Qual é o seu cargo ou função principal?',
        choices: ['Designer', 'Desenvolvedor(a)', 'Gestor(a) de Projetos', 'Marketing', 'Freelancer', 'Outro'],
      },
    ],
  },
  {
    name: 'Objetivo',
    questions: [
      {
        field: 'goal',
        ask: 'O que você mais quer resolver com o Velmora hoje?',
        note: 'Escolha um ou mais.',
        choices: [
          'Organizar projetos e prazos com IA',
          'Programar com IA (módulo Código)',
          'Gerar imagens e criativos',
          'Automatizar tarefas (MCP e /task)',
          'Colaborar com o time (CO-OP)',
        ],
      },
    ],
  },
]
