import { OWN_APIS } from '../../common/console/platform'
import { UNREGISTERED } from '../models/offer'

/** SQL for the API of a row of `usage`, joined with `model_apis`. All that people added for themselves count as one API. */
export const API = `iif(coalesce(owner, (select owner from former_apis where id = api)) like 'person:%', '${OWN_APIS}', api)`

interface Named {
  api: string
  label: string | null
}

/** The names of the APIs in some figures, by id. A removed API has none. */
export const namesOf = (used: Named[]): Record<string, string> => ({
  ...UNREGISTERED,
  ...Object.fromEntries(used.flatMap(({ api, label }) => (label && api !== OWN_APIS ? [[api, label]] : []))),
})
