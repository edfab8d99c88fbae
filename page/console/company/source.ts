import type { GenericSchema, InferInput } from 'valibot'
import { PLATFORM } from '../../../common/console/scope'
import type { Route } from '../../../common/route'
import { ask } from '../../account/ask'
import { tell } from '../../kernel/dialog'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { accountState, state } from '../../kernel/state'

interface Answer {
  value?: unknown
  failure?: string
}

declare module '../../kernel/state' {
  interface State {
    /** What the console was told, by its parts, for the role that shows. */
    consoleAnswers: Map<string, Answer>
    /** The same for the person's own role, with what they typed there and haven't saved. */
    ownAnswers: Map<string, Answer>
  }
}
accountState(() => {
  const ownAnswers = new Map()
  return { consoleAnswers: ownAnswers, ownAnswers }
})

/** Answers whether another role showed when it was asked last: a form that was opened there is about something else. */
export const newWatch = () => {
  let before = state.consoleAnswers
  return () => {
    const isOther = before !== state.consoleAnswers
    before = state.consoleAnswers
    return isOther
  }
}

/** Something that a part of the console shows and the service knows. */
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
  /** What `draw` makes of the answer. Until there is one, its place says that it waits, or what went wrong. */
  view(draw: (value: T) => unknown, waits?: string): unknown
}

export const consoleError = (text: string, again?: () => unknown) => html`<div class="console-error" role="alert">
  ${icon('triangle-alert')}<span>${text}</span>
  ${again ? html`<button class="btn small" type="button" @click=${again}>Tentar novamente</button>` : nothing}
</div>`

/** `name` is its own among all sources. */
export const newSource = <T>(name: string, question: () => Promise<T>): Source<T> => {
  const now = () => state.consoleAnswers.get(name) as { value?: T; failure?: string } | undefined
  const source: Source<T> = {
    get value() {
      return now()?.value
    },
    set value(value) {
      state.consoleAnswers.set(name, { value })
    },
    get failure() {
      return now()?.failure
    },
    async load() {
      const all = state.consoleAnswers
      const value = now()?.value
      const mine: Answer = { value }
      all.set(name, mine)
      redraw()
      const answer = await question().then(
        value => ({ value }),
        error => ({ value, failure: (error as Error).message }),
      )
      // Asked again since then, by this person or by the next.
      if (state.consoleAnswers !== all || all.get(name) !== mine) return
      all.set(name, answer)
      redraw()
    },
    view(draw, waits = t('Carregando...')) {
      const { value, failure } = now() ?? {}
      const waiting = html`<p class="console-wait">${icon('loader-circle', 'ic-spin')} <span>${waits}</span></p>`
      // Each has its own place, so that a failure takes the focus from nothing.
      return [
        failure ? consoleError(failure, source.load) : nothing,
        value !== undefined ? draw(value) : failure ? nothing : waiting,
      ]
    },
  }
  return source
}

/** While a SuperAdmin looks at the program as somebody else, nothing is changed: it would land in their own scope. */
export const refuseWhileLooking = () => {
  if (state.viewAs) {
    throw new Error(t('Você está só olhando. Volte a ver como SuperAdmin para mudar alguma coisa.'))
  }
}

const underWay = new Map<string, Promise<unknown>>()

/**
 * Changes something through the service, where that is allowed. Who clicks again while the network is slow changes it once.
 * Whoever runs another place by now than this page shows changes nothing: it would land there.
 */
export const change = async <Body extends GenericSchema, Answer>(
  route: Route<Body, Answer>,
  body: InferInput<Body>,
): Promise<Answer> => {
  refuseWhileLooking()
  const place = state.adminRole === 'superadmin' ? PLATFORM : state.adminOrg
  const path = `${route.path}?${new URLSearchParams({ place })}`
  const asked = JSON.stringify([path, body])
  const answer = underWay.get(asked) ?? ask({ ...route, path }, body).finally(() => underWay.delete(asked))
  underWay.set(asked, answer)
  return answer as Promise<Answer>
}

/** Does it, and tells the person why where it can't be done. Answers whether it was. */
export const attempt = async (work: () => Promise<unknown>) => {
  try {
    await work()
    return true
  } catch (error) {
    await tell((error as Error).message)
    return false
  }
}

/**
 * Shows a change of a listed record at once, and takes it back where it can't be made. Answers whether it was. The list is
 * asked anew after either: what was refused may be long gone.
 */
export const showChange = <T extends object>(record: T, next: Partial<T>, work: () => Promise<unknown>) => {
  const before = { ...record }
  Object.assign(record, next)
  redraw()
  return attempt(async () => {
    try {
      await work()
    } catch (error) {
      Object.assign(record, before)
      redraw()
      throw error
    }
  })
}
