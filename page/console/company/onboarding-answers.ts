import type { MemberEntry } from '../../../common/console/people'
import { fmtDateTime, t } from '../../kernel/language'
import { html } from '../../kernel/markup'

/** The onboarding's questions. Those with `offered` answers come from earlier versions, in which people could also type. */
const QUESTIONS: [field: string, label: string, offered?: string[]][] = [
  ['role', 'Papel'],
  ['sector', 'Setor', ['Tecnologia', 'Educação', 'Agência Criativa', 'E-commerce', 'Setor Público', 'Saúde']],
  ['team', 'Equipe', ['Apenas eu', '1 a 5 pessoas', '6 a 20 pessoas', 'Mais de 20']],
  ['goal', 'Objetivos'],
  [
    'experience',
    'Experiência com IA',
    ['Iniciante (estou começando agora)', 'Intermediário', 'Avançado (já uso ferramentas parecidas)'],
  ],
  ['start', 'Primeiro passo escolhido', ['Fazer um tour guiado rápido', 'Ir direto para o painel']],
]

/** The text of an answer, which may be a list. The program's own answers are Portuguese and get translated, typed ones don't. */
const answerText = (answer: unknown, offered?: string[]) =>
  [answer]
    .flat()
    .filter((one): one is string => typeof one === 'string' && one !== '')
    .map(one => (offered && !offered.includes(one) ? one : t(one)))
    .join(', ')

const row = (label: unknown, text: unknown) => html`<div><dt>${label}</dt><dd>${text}</dd></div>`

/** A person's answers in the onboarding, and which parts of it they have completed. */
export const onboardingAnswers = ({ onboarded, toured, touredAt, nickname, onboard }: MemberEntry) => {
  const yes = (is: boolean) => (is ? t('sim') : t('não'))
  const answers = QUESTIONS.flatMap(([field, label, offered]) => {
    const text = answerText(onboard?.[field], offered)
    return text ? [row(t(label), text)] : []
  })
  return html`<dl class="answers lined">
      ${row(t('Concluiu o wizard'), [yes(onboarded), onboard?.at ? ` (${fmtDateTime(Number(onboard.at))})` : ''])}
      ${row(t('Fez o tour guiado'), [yes(toured), touredAt ? ` (${fmtDateTime(touredAt)})` : ''])}
      ${nickname ? row(t('Apelido'), nickname) : ''} ${answers}
    </dl>
    ${onboard ? '' : html`<p>Nenhuma resposta gravada (o usuário pulou o onboarding).</p>`}`
}
