import { offlineError } from '../account/call-service'
import { initFirebase } from '../account/firebase'

/** An error report. Its key in the live database sorts by creation time. */
export interface BugReport {
  uid: string
  email: string
  /** May be empty if there is a picture. */
  msg: string
  /** A JPEG as a data URL. */
  img: string | null
  /** The language that the sender saw. */
  lang: string
  /** The sender's browser. */
  ua: string
  /** By the sender's clock, in ms. */
  ts: number
  status: 'aberto' | 'resolvido'
}

/** The reports' path in the live database. */
export const REPORTS_PATH = 'bugReports'

const TIMEOUT_MS = 60_000

/**
 * Sends a plain HTTP request for reports to the live database. Offline, the client library would wait forever, and might then
 * send a report that the person has long given up or sent again.
 */
export const askReports = async (
  method: 'GET' | 'POST' | 'PUT' | 'DELETE',
  { path = '', body, ...search }: { path?: string; body?: unknown; shallow?: 'true' } = {},
) => {
  const client = await initFirebase()
  const auth = await client?.auth.currentUser?.getIdToken()
  if (!client || !auth) throw new Error('Nobody is signed in.')
  const address = new URL(client.live.ref(client.db, REPORTS_PATH + path).toString())
  address.pathname += '.json'
  for (const [name, value] of Object.entries({ ...search, auth })) address.searchParams.set(name, value)
  const request = { method, body: JSON.stringify(body), signal: AbortSignal.timeout(TIMEOUT_MS) }
  const response = await fetch(address, request).catch(() => {
    throw offlineError()
  })
  const result = await response.json().catch(() => null)
  if (!response.ok) throw new Error(result?.error ?? String(response.status))
  return result
}
