import { newQueue } from '../../common/queue'
import { showAlert } from '../kernel/dialog'
import { icon, spinner, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'

interface Answer {
  value?: unknown
  failure?: string
}

declare module '../kernel/state' {
  interface State {
    /** Responses of the service by the names of their sources, for the role as which the console is shown. */
    answers: Map<string, Answer>
    /** `answers` for the person's own role, with unsaved input. The two differ while a SuperAdmin views as somebody else. */
    ownAnswers: Map<string, Answer>
  }
}
accountState(() => {
  const ownAnswers = new Map()
  return { answers: ownAnswers, ownAnswers }
})

/** Stores something among the answers, such as an open form, so that it comes and goes together with them. */
export const stateWithAnswers = <T extends object>(name: string, initial: () => T) => {
  const entry = state.answers.get(name) ?? { value: initial() }
  state.answers.set(name, entry)
  return entry.value as T
}

/** Data that the page shows and the service holds. */
export interface Source<T> {
  /**
   * The last response; undefined before the first. It may be changed in place. Set it again afterwards: that drops a response
   * which is still on its way, and lacks the change.
   */
  value: T | undefined
  /** Why the last request failed, in words for people. */
  readonly failure: string | undefined
  /** Requests the data again. The old value shows until then, so that nothing jumps. */
  load(): Promise<void>
  /** Requests the data unless that was done before. */
  loadOnce(): void
  /** Draws the value, below the last failure if there is one. Before the first response, `waitingText` shows instead. */
  view(draw: (value: T) => unknown, waitingText?: string): unknown
}

export const failureBox = (text: string, again?: () => unknown) => html`<div class="row console-error" role="alert">
  ${icon('triangle-alert')}<span>${text}</span>
  ${again ? wordButton(t('Tentar novamente'), again, 'small') : nothing}
</div>`

/** `name` must be unique among all sources. */
export const newSource = <T>(name: string, request: () => Promise<T>): Source<T> => {
  const current = () => state.answers.get(name) as { value?: T; failure?: string } | undefined
  const source: Source<T> = {
    get value() {
      return current()?.value
    },
    set value(value) {
      state.answers.set(name, { value })
    },
    get failure() {
      return current()?.failure
    },
    async load() {
      const answers = state.answers
      const value = current()?.value
      const placeholder: Answer = { value }
      answers.set(name, placeholder)
      redraw()
      const answer = await request().then(
        value => ({ value }),
        error => ({ value, failure: (error as Error).message }),
      )
      // There is a newer request, or the account or role has changed.
      if (state.answers !== answers || answers.get(name) !== placeholder) return
      answers.set(name, answer)
      redraw()
    },
    loadOnce() {
      if (!current()) void source.load()
    },
    view(draw, waitingText = t('Carregando...')) {
      const { value, failure } = current() ?? {}
      const waiting = html`<p class="row console-wait">${spinner()} <span>${waitingText}</span></p>`
      // Two fixed places, so that an error that appears doesn't recreate the rest, which may have the focus.
      return [
        failure ? failureBox(failure, source.load) : nothing,
        value !== undefined ? draw(value) : failure ? nothing : waiting,
      ]
    },
  }
  return source
}

/** Runs `work`, and tells the person why if it fails. Returns whether it succeeded and the account is still the same. */
export const runOrAlert = async (work: () => Promise<unknown>) => {
  const { currentUser: user } = state
  try {
    await work()
    return state.currentUser === user
  } catch (error) {
    if (state.currentUser === user) await showAlert((error as Error).message)
    return false
  }
}

/** Like `runOrAlert`, but one at a time, so that the last choice wins at the service. A sign-out drops those that still wait. */
export const newAttemptQueue = () => {
  const enqueue = newQueue()
  return (work: () => Promise<unknown>) => {
    const { currentUser: user } = state
    return enqueue(async () => state.currentUser === user && runOrAlert(work))
  }
}
