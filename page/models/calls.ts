import { getAuthHeader } from '../account/hosted'
import { BACKEND_URL } from '../account/settings'
import { t } from '../kernel/language'

/** Asks the backend for the signed-in person. Rejects with the text that it refused with. */
export const meCall = async <Answer>(route: string, body: object = {}): Promise<Answer> => {
  const headers = { 'Content-Type': 'application/json', ...(await getAuthHeader()) }
  const answer = await fetch(BACKEND_URL + route, { method: 'POST', headers, body: JSON.stringify(body) }).catch(() => {
    throw new Error(t('Falha de conexão. Verifique sua internet.'))
  })
  const read = await answer.json().catch(() => ({}))
  if (!answer.ok) throw new Error(read?.error || `HTTP ${answer.status}`)
  return read
}
