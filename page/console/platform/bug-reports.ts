import * as v from 'valibot'
import { initFirebase } from '../../account/firebase'
import { t } from '../../kernel/language'
import { askReports, type BugReport, REPORTS_PATH } from '../../reports/report'

const text = v.fallback(v.string(), '')

/** A report as the inbox shows it. Anybody who is signed in can write one, so any field may be missing or wrong. */
const Bug = v.object({
  uid: text,
  email: text,
  msg: text,
  lang: text,
  ua: text,
  ts: v.fallback(v.number(), 0),
  status: v.fallback(v.picklist(['aberto', 'resolvido']), 'aberto'),
})
export type Bug = v.InferOutput<typeof Bug> & { id: string }

const MAX_REPORTS = 200

const reportsDatabase = async () => {
  const client = await initFirebase()
  if (!client) throw new Error(t('Firebase indisponível.'))
  const { live, db } = client
  return { live, at: (path: string) => live.ref(db, `${REPORTS_PATH}/${path}`) }
}

/** The newest reports, the latest first, without their pictures. */
export const readBugs = async (): Promise<Bug[]> => {
  const { live, at } = await reportsDatabase()
  const ids = Object.keys((await askReports('GET', { shallow: 'true' })) ?? {})
  const read = async (id: string) => {
    // Loads everything but the picture. By key, `img` comes after `email` and before all other fields.
    const others = live.query(at(id), live.orderByKey(), live.startAfter('img'))
    const [email, rest] = await Promise.all([live.get(at(`${id}/email`)), live.get(others)])
    return { id, ...v.parse(Bug, { ...rest.val(), email: email.val() }) }
  }
  // Ids begin with the time. A made-up id from the future counts as the oldest, or it would hide all later reports.
  const newId = live.push(at('')).key!
  const [past, madeUp] = [ids.filter(id => id < newId), ids.filter(id => id >= newId)]
  const bugs = await Promise.all([...madeUp, ...past.sort()].slice(-MAX_REPORTS).map(read))
  return bugs.sort((one, other) => other.ts - one.ts)
}

/** The only addresses that are accepted as pictures. */
const PICTURE_DATA_URL = /^data:image\/(?:png|jpe?g|webp|gif);base64,[A-Za-z0-9+/]+={0,2}$/

/** The picture of a report, which is larger than all the rest of it. Null if there is none. */
export const readPicture = async (id: string) => {
  const { live, at } = await reportsDatabase()
  const img = (await live.get(at(`${id}/img`))).val()
  return typeof img === 'string' && PICTURE_DATA_URL.test(img) ? img : null
}

export const writeStatus = (id: string, status: BugReport['status']) =>
  askReports('PUT', { path: `/${id}/status`, body: status })

export const removeBug = (id: string) => askReports('DELETE', { path: `/${id}` })
