import { PLATFORM } from '../../../common/console/scope'
import type { Form, Given, Route } from '../../../common/route'
import { ask } from '../../account/ask'
import { attempt } from '../../account/source'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'

/** Throws while a SuperAdmin views the program as somebody else: a change would apply to the SuperAdmin's own scope. */
export const refuseWhileLooking = () => {
  if (state.viewAs) {
    throw new Error(t('Você está só olhando. Volte a ver como SuperAdmin para mudar alguma coisa.'))
  }
}

const underWay = new Map<string, Promise<unknown>>()

/**
 * Sends a change to the service; a second click while that runs doesn't repeat it. `place` is what the admin administers, as far
 * as this page knows. If that is outdated, the service refuses the change, which would apply to the wrong place.
 */
export const change = async <Body extends Form, Answer>(
  route: Route<Body, Answer>,
  body: Given<Body>,
): Promise<Answer> => {
  refuseWhileLooking()
  const place = state.adminRole === 'superadmin' ? PLATFORM : state.adminOrg
  const path = `${route.path}?${new URLSearchParams({ place })}`
  const asked = JSON.stringify([path, body])
  const answer = underWay.get(asked) ?? ask({ ...route, path }, body).finally(() => underWay.delete(asked))
  underWay.set(asked, answer)
  return answer as Promise<Answer>
}

/**
 * Shows a change to a listed record at once, and undoes it if `work` fails. Resolves to whether it worked. Load the list again in
 * both cases: after a failure, the record may no longer exist.
 */
export const showChange = <T extends object>(record: T, next: Partial<T>, work: () => Promise<unknown>) => {
  const before = { ...record }
  Object.assign(record, next)
  redraw()
  return attempt(() =>
    work().catch(error => {
      Object.assign(record, before)
      redraw()
      throw error
    }),
  )
}
