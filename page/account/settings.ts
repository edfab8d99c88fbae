/** What the deployment tells the page; the service writes it into the page's head. */
interface PageSettings {
  /** Where the service answers, for a page that stands at another address: the desktop's. */
  service?: string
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
  /** The address of a guide to a model of one's own; empty for the page's short one. */
  localGuide?: string
  /** Where the desktop's latest version is told, as {version, url}; empty where there is none to offer. */
  releases?: string
  /** The e-mail sending service for the six-digit codes. */
  email?: { publicKey: string; serviceId: string; templateId: string }
}

const written = globalThis.document?.querySelector<HTMLMetaElement>('meta[name=velmora]')?.content
export const settings: PageSettings = JSON.parse(written || '{}')

/** Without a slash at its end. */
const web = settings.service ?? globalThis.location?.origin ?? ''

/** Where this page runs. */
export const edition = {
  /** The backend's address. Empty: accounts live on this device, and there is none. */
  backend: settings.hosted ? web : '',
  /** Where people without the program find it, and read what was published. */
  web,
  /** Whether this is the desktop's window, whose bridges lead to this computer. */
  isDesktop: 'velmoraDesktop' in globalThis,
}

if (settings.hosted?.embedded) settings.hosted.databaseURL = `${web}?ns=${settings.hosted.projectId}`
