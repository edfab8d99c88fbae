import { OWN_APIS } from '../../common/console/platform'
import { BUILT_IN_NAMES } from '../models/models'

/** SQL for the API of a row of `usage`, joined with `model_apis`. All that people added for themselves count as one API. */
export const API_ID_SQL = `iif(coalesce(owner, (select owner from former_apis where id = api)) like 'person:%', '${OWN_APIS}', api)`

interface UsedApi {
  api: string
  label: string | null
}

/** The names of the APIs in some figures, by id. A removed API has none. */
export const apiNamesOf = (used: UsedApi[]): Record<string, string> => ({
  ...BUILT_IN_NAMES,
  ...Object.fromEntries(used.flatMap(({ api, label }) => (label && api !== OWN_APIS ? [[api, label]] : []))),
})
