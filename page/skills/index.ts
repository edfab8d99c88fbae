import { threadActions, threadHeader } from '../chat/header'
import { featureInstructions } from '../chat/history'
import { isMobileLayout } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { services } from '../kernel/services'
import { activeThread } from '../threads/thread'
import { skillsAbrirModal } from './manager'
import { skillsTextoParaPrompt } from './prompt'
import { skillsTodas } from './store'
import { getStyleDirectiveBlock, styleRegisterRating } from './style'
import './style-tab'

const skills = { getStyleDirectiveBlock, styleRegisterRating }

declare module '../kernel/services' {
  interface Services {
    /** The style in which models answer the person: the text about it for each request, and learning it from ratings. */
    skills?: typeof skills
  }
}
services.skills = skills

featureInstructions.add({
  name: 'skills',
  order: 10,
  text: (thread, _forAgent, prompt) => skillsTextoParaPrompt('analise', thread, prompt),
})

const skillsBtn = () => {
  const thread = activeThread()
  if (!thread || isMobileLayout()) return nothing
  const isRoom = services.coop?.isReadByOthers(thread)
  const n = isRoom ? 0 : skillsTodas().filter(({ ativa }) => ativa).length
  const label = isRoom
    ? t('Skills: as suas não valem em sala, onde outros leem as respostas')
    : n
      ? t('Skills: {n} ativa(s) — clique para gerenciar', { n })
      : t('Skills: instruções permanentes para a IA (nenhuma ativa)')
  return html`<button
    class="icon skills-btn ${n ? 'on' : ''}"
    id="skillsBtn"
    data-tour="skills"
    title=${label}
    aria-label=${label}
    @click=${skillsAbrirModal}
  >${icon('lightbulb')}${n ? html`<span class="count">${n}</span>` : nothing}</button>`
}

threadHeader.add({ name: 'skills', order: 70, view: skillsBtn })
threadActions.add({
  name: 'skills',
  order: 15,
  icon: 'lightbulb',
  label: 'Skills',
  act: skillsAbrirModal,
  when: isMobileLayout,
})
