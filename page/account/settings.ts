/** What the deployment tells the page; the service writes it into the page's head. */
export interface PageSettings {
  /** Base address of the backend, without a slash at its end. Empty: there is none. */
  backend: string
  /** The hosted project for accounts and the live database. Absent: accounts live on this device. */
  hosted?: {
    apiKey: string
    authDomain: string
    databaseURL: string
    projectId: string
    storageBucket?: string
    messagingSenderId?: string
    appId?: string
    /** The service itself stands in for the hosted identity and database. */
    embedded?: boolean
  }
  /** Key of the bot-check; empty for none. */
  siteKey?: string
  /** Codes that open a device-only account. */
  localInvites?: string[]
  /** The part of a device-only password's hash that the deployment adds. */
  localSalt?: string
  /** The e-mail sending service for the six-digit codes. */
  email?: { publicKey: string; serviceId: string; templateId: string }
}

const read = (): PageSettings => {
  const written = globalThis.document?.querySelector<HTMLMetaElement>('meta[name=velmora]')?.content
  const settings = { backend: '', ...JSON.parse(written || '{}') } as PageSettings
  // Whoever served the page is its service, also where the accounts are elsewhere.
  if (settings.hosted) settings.backend ||= location.origin
  if (settings.hosted?.embedded) settings.hosted.databaseURL = `${settings.backend}?ns=${settings.hosted.projectId}`
  return settings
}

export const settings = read()

export const BACKEND_URL = settings.backend

/** Where people without the program find it, and read what was published: the desktop's own page has no address. */
export const WEB_URL = /^http/.test(globalThis.location?.origin) ? location.origin : BACKEND_URL
