import * as v from 'valibot'
import { initFirebase } from '../../account/hosted'
import { t } from '../../kernel/language'
import { askReports, type BugReport, REPORTS } from '../../reports/report'

const text = v.fallback(v.string(), '')

/** What the inbox shows. Anybody signed in may have written it, so that nothing of it is sure to be there. */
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

const MOST = 200

const reader = async () => {
  const client = await initFirebase()
  if (!client) throw new Error(t('Firebase indisponível.'))
  const { live, db } = client
  return { live, at: (path: string) => live.ref(db, `${REPORTS}/${path}`) }
}

/** The newest reports, the latest first, without their pictures. */
export const readBugs = async (): Promise<Bug[]> => {
  const { live, at } = await reader()
  const ids = Object.keys((await askReports('GET', { shallow: 'true' })) ?? {})
  const read = async (id: string) => {
    // The picture stays away: by its name, it stands between the address and all other fields.
    const others = live.query(at(id), live.orderByKey(), live.startAfter('img'))
    const [email, rest] = await Promise.all([live.get(at(`${id}/email`)), live.get(others)])
    return { id, ...v.parse(Bug, { ...rest.val(), email: email.val() }) }
  }
  // Names tell the time, and whoever makes up one of a later time doesn't stand before all reports to come.
  const next = live.push(at('')).key!
  const [past, madeUp] = [ids.filter(id => id < next), ids.filter(id => id >= next)]
  const bugs = await Promise.all([...madeUp, ...past.sort()].slice(-MOST).map(read))
  return bugs.sort((one, other) => other.ts - one.ts)
}

/** Nothing else is shown as a picture. */
const PICTURE = /^data:image\/(?:png|jpe?g|webp|gif);base64,[A-Za-z0-9+/]+={0,2}$/

/** It weighs more than all the rest. Null when there is none. */
export const readPicture = async (id: string) => {
  const { live, at } = await reader()
  const img = (await live.get(at(`${id}/img`))).val()
  return typeof img === 'string' && PICTURE.test(img) ? img : null
}

export const writeStatus = (id: string, status: BugReport['status']) =>
  askReports('PUT', { path: `/${id}/status`, body: status })

export const removeBug = (id: string) => askReports('DELETE', { path: `/${id}` })
