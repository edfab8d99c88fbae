import { beginning } from '../../../../common/text'
import { newId } from '../../id'
import { askPerson, NO_ANSWER } from '../../permissions'
import { turnOf } from '../../session'
import { nativeTool, text } from './tool'

export const askUser = nativeTool<{ question: string; options?: unknown }>({
  name: 'ask_user',
  plugin: 'user-questions',
  description:
    'Faz uma pergunta à pessoa quando precisar de uma decisão ou informação que o projeto não responde. Use pouco: só quando realmente travar numa escolha.',
  required: { question: text('A pergunta, clara e direta') },
  optional: {
    options: {
      type: 'array',
      items: { type: 'string' },
      description: 'Opções de resposta (2 a 6), quando fizer sentido',
    },
  },
  async run({ question, options }, context) {
    const labels = (Array.isArray(options) ? options : []).map(option => beginning(`${option}`, 80)).filter(Boolean)
    const asked = {
      header: 'Pergunta do agente',
      question,
      options: labels.slice(0, 6).map(label => ({ label })),
      multiple: false,
      custom: true,
    }
    const data = { id: newId('quest'), ...turnOf(context.session), questions: [asked] }
    const answers = await askPerson(context, { type: 'question.v2.asked', data })
    return answers ? `Resposta da pessoa: ${(answers as string[][]).flat().join(', ')}` : NO_ANSWER
  },
})
