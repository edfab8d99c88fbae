import type { MemberEntry } from '../../../common/console/people'
import { fmtDateTime, t } from '../../kernel/language'
import { html } from '../../kernel/markup'

/** What new people are asked, or were by earlier versions. */
const QUESTIONS = {
  role: 'Papel',
  sector: 'Setor',
  team: 'Equipe',
  goal: 'Objetivos',
  experience: 'Experiência com IA',
  start: 'Primeiro passo escolhido',
}

/** Answers are Portuguese texts of the program, one or several. */
const answerText = (answer: unknown) =>
  [answer]
    .flat()
    .map(one => (typeof one === 'string' ? t(one) : ''))
    .filter(Boolean)
    .join(', ')

const row = (label: unknown, text: unknown) => html`<div><dt>${label}</dt><dd>${text}</dd></div>`

/** What somebody told when they were new, and how far they went. */
export const onboardingAnswers = ({ onboarded, toured, touredAt, nickname, onboard }: MemberEntry) => {
  const yes = (is: boolean) => (is ? t('sim') : t('não'))
  const told = Object.entries(QUESTIONS).flatMap(([field, label]) => {
    const text = answerText(onboard?.[field])
    return text ? [row(t(label), text)] : []
  })
  return html`<dl class="answers lined">
      ${row(t('Concluiu o wizard'), [yes(onboarded), onboard?.at ? ` (${fmtDateTime(Number(onboard.at))})` : ''])}
      ${row(t('Fez o tour guiado'), [yes(toured), touredAt ? ` (${fmtDateTime(touredAt)})` : ''])}
      ${nickname ? row(t('Apelido'), nickname) : ''} ${told}
    </dl>
    ${onboard ? '' : html`<p>Nenhuma resposta gravada (o usuário pulou o onboarding).</p>`}`
}
