import { PLATFORM } from '../../../common/console/scope'
import type { Form, Given, Route } from '../../../common/route'
import { ask } from '../../account/ask'
import { attempt } from '../../account/source'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'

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
 * Shows a change of a listed record at once, and takes it back where it can't be made. Answers whether it was. The list is
 * asked anew after either: what was refused may be long gone.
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
