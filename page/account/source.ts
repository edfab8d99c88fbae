import { newLine } from '../../common/line'
import { tell } from '../kernel/dialog'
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
    /** What the service told the signed-in person, by name, as the role that shows. */
    answers: Map<string, Answer>
    /** The same for the person's own role, with what they typed there and haven't saved. */
    ownAnswers: Map<string, Answer>
  }
}
accountState(() => {
  const ownAnswers = new Map()
  return { answers: ownAnswers, ownAnswers }
})

/** What somebody does with these answers, such as a form that is open. It goes with them, and is there again when they are. */
export const amongAnswers = <T extends object>(name: string, begin: () => T) => {
  const known = state.answers.get(name) ?? { value: begin() }
  state.answers.set(name, known)
  return known.value as T
}

/** Something that the page shows and the service knows. */
export interface Source<T> {
  /**
   * The last answer, which may be changed in place; undefined before the first. Whoever changes it and sets it again drops
   * an answer that is still on its way, and knows nothing of the change.
   */
  value: T | undefined
  /** Why the last question had no answer, in words for people. */
  readonly failure: string | undefined
  /** Asks anew. What was known stays until then, so that nothing jumps. */
  load(): Promise<void>
  /** Asks where nobody has yet. */
  need(): void
  /** What `draw` makes of the answer. Until there is one, its place says that it waits, or what went wrong. */
  view(draw: (value: T) => unknown, waits?: string): unknown
}

export const failureBox = (text: string, again?: () => unknown) => html`<div class="row console-error" role="alert">
  ${icon('triangle-alert')}<span>${text}</span>
  ${again ? wordButton(t('Tentar novamente'), again, 'small') : nothing}
</div>`

/** `name` is its own among all sources. */
export const newSource = <T>(name: string, question: () => Promise<T>): Source<T> => {
  const now = () => state.answers.get(name) as { value?: T; failure?: string } | undefined
  const source: Source<T> = {
    get value() {
      return now()?.value
    },
    set value(value) {
      state.answers.set(name, { value })
    },
    get failure() {
      return now()?.failure
    },
    async load() {
      const all = state.answers
      const value = now()?.value
      const mine: Answer = { value }
      all.set(name, mine)
      redraw()
      const answer = await question().then(
        value => ({ value }),
        error => ({ value, failure: (error as Error).message }),
      )
      // Asked again since then, by this person or by the next.
      if (state.answers !== all || all.get(name) !== mine) return
      all.set(name, answer)
      redraw()
    },
    need() {
      if (!now()) void source.load()
    },
    view(draw, waits = t('Carregando...')) {
      const { value, failure } = now() ?? {}
      const waiting = html`<p class="row console-wait">${spinner()} <span>${waits}</span></p>`
      // Each has its own place, so that a failure takes the focus from nothing.
      return [
        failure ? failureBox(failure, source.load) : nothing,
        value !== undefined ? draw(value) : failure ? nothing : waiting,
      ]
    },
  }
  return source
}

/** Does it, and tells the person why where it can't be done. Answers whether it was, for whoever is still signed in. */
export const attempt = async (work: () => Promise<unknown>) => {
  const { currentUser: user } = state
  try {
    await work()
    return state.currentUser === user
  } catch (error) {
    if (state.currentUser === user) await tell((error as Error).message)
    return false
  }
}

/** Attempts one work after the other, so that the service ends with what was chosen last. What waits for its turn ends with the account. */
export const newAttempts = () => {
  const inOrder = newLine()
  return (work: () => Promise<unknown>) => {
    const { currentUser: user } = state
    return inOrder(async () => state.currentUser === user && attempt(work))
  }
}
