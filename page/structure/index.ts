import { aiMenuParts } from '../chat/ai-chip'
import { messageKinds } from '../chat/bubble'
import { featureInstructions } from '../chat/history'
import { promptTools } from '../chat/prompt-box'
import { requestAIResponse } from '../chat/reply'
import { promptRoutes } from '../chat/send'
import { answerFollowUps } from '../chat/turn'
import { t } from '../kernel/language'
import { nothing } from '../kernel/markup'
import { services } from '../kernel/services'
import { shortcuts } from '../kernel/shortcuts'
import { state } from '../kernel/state'
import { planRunView, renderEstruturaCard } from './card'
import { parseEstruturaCommand } from './command'
import { TEMPLATE_DIRECTIVE } from './directives'
import { refazerEstrutura, requestEstruturaResponse } from './make'
import { mergePlanVersions } from './merge'
import { structureSwitch, toggleEstruturaMode } from './mode'
import { isPlanRun } from './plan'
import { noteRun } from './run'

declare module '../kernel/services' {
  interface Services {
    structure?: { mergePlanVersions: typeof mergePlanVersions }
  }
}
services.structure = { mergePlanVersions }

promptTools.add({ name: 'structure', order: 25, view: structureSwitch, folds: true })
aiMenuParts.add({
  name: 'structure',
  // The mode has its own switch beside the chip.
  view: () => nothing,
  says: () => (state.estruturaModeActive ? t('Estrutura') : undefined),
})
shortcuts.add({ name: 'structure', key: 'm', shift: true, when: () => !!state.currentUser, act: toggleEstruturaMode })

promptRoutes.add(
  // Before the route for pictures: a plan is answered in words, whatever the thread's mode.
  {
    name: 'plan-run',
    order: 10,
    takes: ({ message }) => !!message.runs,
    run: prompt => requestAIResponse(prompt),
  },
  {
    name: 'template',
    order: 30,
    takes: ({ text }) => parseEstruturaCommand(text)?.cmd === 'template',
    run: prompt => requestAIResponse(prompt),
  },
  {
    name: 'plan',
    order: 40,
    takes: ({ text, isWithoutPlan }) =>
      !isWithoutPlan && (state.estruturaModeActive || parseEstruturaCommand(text)?.cmd === 'estrutura'),
    run: requestEstruturaResponse,
  },
)

featureInstructions.add({
  name: 'template',
  order: 90,
  // Where prompts ask for pictures, there are no commands.
  text: ({ mode }, _forAgent, prompt) =>
    mode !== 'imagem' && parseEstruturaCommand(prompt?.content ?? '')?.cmd === 'template'
      ? TEMPLATE_DIRECTIVE
      : undefined,
})

messageKinds.add(
  {
    name: 'plan',
    draws: ({ estrutura }) => !!estrutura,
    view: renderEstruturaCard,
    look: 'estrutura-wrap',
    again: refazerEstrutura,
  },
  { name: 'plan-run', draws: isPlanRun, view: planRunView },
)
answerFollowUps.add({ name: 'plan', order: 10, follow: noteRun })
