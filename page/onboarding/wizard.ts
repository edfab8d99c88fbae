import './picks.css'
import './wizard.css'
import { saveProfile } from '../account/profile'
import { bound } from '../kernel/fields'
import { frame } from '../kernel/frame'
import { icon, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { makeFirstThread } from './first-thread'
import { startTour } from './tour'
import { type Answers, WIZARD } from './wizard-steps'

/** The open wizard; `now` is null while there is none. */
const shown = ownState('wizard', () => ({ now: null as { step: number; answers: Answers; isReplay: boolean } | null }))

/** Shows a step, and moves the focus to its top, for the keyboard and screen readers. */
const showStep = (step: number) => {
  shown.now!.step = step
  redraw(() => document.getElementById('onbCard')?.focus())
}

/** A replay shows the same steps, but stores no answers. */
export const openWizard = (isReplay = false) => {
  const { nickname, name } = state.currentUser!
  shown.now = { step: 0, answers: { nickname: nickname || name || '', role: '', goal: [] }, isReplay }
  showStep(0)
}

/** Closes the wizard and stores the answers. If it was skipped, only the nickname is stored. */
const finish = (skipped: boolean) => {
  const user = state.currentUser!
  const { answers, isReplay } = shown.now!
  const { role, goal } = answers
  shown.now = null
  redraw()
  if (isReplay) return coopToast(t('Replay: nada foi salvo na sua conta.'))
  const basics = { onboarded: true, nickname: answers.nickname.trim() || null }
  const changes = skipped ? basics : { ...basics, onboard: { role, goal, at: Date.now() } }
  Object.assign(user, changes)
  if (!skipped) {
    makeFirstThread(user, answers)
    coopToast(t('Quer um tour guiado rápido da interface? É só clicar aqui.'), startTour)
  }
  saveProfile(user, changes).catch(error => console.warn('[Velmora] Onboarding:', error))
}

const pick = (answers: Answers, field: keyof Answers, choice: string) => {
  const { goal } = answers
  if (field !== 'goal') answers[field] = choice
  else answers.goal = goal.includes(choice) ? goal.filter(one => one !== choice) : [...goal, choice]
  redraw()
}

const question = (answers: Answers, { field, ask, note, choices }: (typeof WIZARD)[number]['questions'][number]) => {
  if (!choices)
    return html`<div class="question">
      <label for="onbNickname">${t(ask)}</label>
      <input class="field" id="onbNickname" maxlength="40" autocomplete="nickname" ${bound(answers, 'nickname')} />
      <p class="minor">${note && t(note)}</p>
    </div>`
  const answer = answers[field]
  return html`<fieldset class="question">
    <legend>${t(ask)}</legend>
    ${note && html`<p class="minor">${t(note)}</p>`}
    <div class="wraps picks ${Array.isArray(answer) ? 'many' : ''}">
      ${choices.map(
        choice => html`<button
          class="row pick"
          aria-pressed=${[answer].flat().includes(choice)}
          @click=${() => pick(answers, field, choice)}
        >${t(choice)}${icon('check')}</button>`,
      )}
    </div>
  </fieldset>`
}

const wizard = () => {
  // If it was completed in another window, it closes here, too.
  if (!shown.now || (state.currentUser?.onboarded && !shown.now.isReplay)) return
  const { step, answers } = shown.now
  const { questions } = WIZARD[step]
  const isLast = step === WIZARD.length - 1
  const isAnswered = questions.every(({ field }) => `${answers[field]}`.trim())
  return html`<div class="modal-overlay welcome" id="onbOverlay">
    <section class="modal" id="onbCard" tabindex="-1" role="dialog" aria-modal="true" aria-labelledby="onbTitle">
      <header>
        <h2 id="onbTitle">Bem-vindo(a) ao Velmora!</h2>
        <div class="step-dots">
          ${WIZARD.map(
            ({ name }, at) =>
              html`<i title=${t(name)} class=${at <= step ? 'on' : ''} aria-current=${at === step ? 'step' : 'false'}></i>`,
          )}
        </div>
        <p>Leva só um minuto para deixar tudo com a sua cara.</p>
      </header>
      <div class="modal-body">${questions.map(one => question(answers, one))}</div>
      <div class="modal-buttons">
        ${wordButton(t('Pular'), () => finish(true), 'quiet')}
        <span class="grow"></span>
        ${step > 0 ? wordButton(t('Voltar'), () => showStep(step - 1)) : ''}
        <button class="btn go" id="onbNextBtn" ?disabled=${!isAnswered} @click=${() => (isLast ? finish(false) : showStep(step + 1))}>
          ${isLast ? t('Concluir') : t('Continuar')}
        </button>
      </div>
      <p class="fine beta-note">Este sistema está em beta e pode sofrer alterações até o lançamento oficial do software.</p>
    </section>
  </div>`
}
frame.cover.add({ name: 'wizard', order: 10, view: wizard })
