import { OWN_APIS } from '../../common/console/platform'
import { UNREGISTERED } from '../models/offer'

/** The API of a row of `usage` that was joined with `model_apis`: what people added for themselves is one to others. */
export const API = `iif(coalesce(owner, (select owner from former_apis where id = api)) like 'person:%', '${OWN_APIS}', api)`

interface Named {
  api: string
  label: string | null
}

/** What the APIs among some figures are called. One that is gone has no name left. */
export const namesOf = (used: Named[]): Record<string, string> => ({
  ...UNREGISTERED,
  ...Object.fromEntries(used.flatMap(({ api, label }) => (label && api !== OWN_APIS ? [[api, label]] : []))),
})
