import { PLATFORM } from '../../../common/console/scope'
import type { BodySchema, Route, SentBody } from '../../../common/route'
import { callService } from '../../account/call-service'
import { runOrAlert } from '../../account/source'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'

/** Throws while a SuperAdmin views the program as somebody else: a change would apply to the SuperAdmin's own scope. */
export const refuseWhileViewingAs = () => {
  if (state.viewAs) {
    throw new Error(t('Você está só olhando. Volte a ver como SuperAdmin para mudar alguma coisa.'))
  }
}

const runningChanges = new Map<string, Promise<unknown>>()

/**
 * Sends a change to the service; a second click while that runs doesn't repeat it. `place` is what the admin administers, as far
 * as this page knows. If that is outdated, the service refuses the change, which would apply to the wrong place.
 */
export const sendChange = async <Body extends BodySchema, Answer>(
  route: Route<Body, Answer>,
  body: SentBody<Body>,
): Promise<Answer> => {
  refuseWhileViewingAs()
  const place = state.adminRole === 'superadmin' ? PLATFORM : state.adminOrg
  const path = `${route.path}?${new URLSearchParams({ place })}`
  const key = JSON.stringify([path, body])
  const request =
    runningChanges.get(key) ?? callService({ ...route, path }, body).finally(() => runningChanges.delete(key))
  runningChanges.set(key, request)
  return request as Promise<Answer>
}

/**
 * Shows a change to a listed record at once, and undoes it if `work` fails. Resolves to whether it worked. Load the list again in
 * both cases: after a failure, the record may no longer exist.
 */
export const showChange = <T extends object>(record: T, next: Partial<T>, work: () => Promise<unknown>) => {
  const before = { ...record }
  Object.assign(record, next)
  redraw()
  return runOrAlert(() =>
    work().catch(error => {
      Object.assign(record, before)
      redraw()
      throw error
    }),
  )
}
