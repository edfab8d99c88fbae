/** What the deployment tells the page; the service writes it into the page's head. */
interface PageSettings {
  /** The service's address, if the page comes from another one, as on the desktop. */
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
  /** The deployment's part of the salt for password hashes of device-only accounts. */
  localSalt?: string
  /** The address of a guide to running a model at home; empty for the page's own short one. */
  localGuide?: string
  /** The address that tells the desktop's latest version, as {version, url}; empty if there is none to offer. */
  releases?: string
  /** The e-mail sending service for the six-digit codes. */
  email?: { publicKey: string; serviceId: string; templateId: string }
}

const settingsJson = globalThis.document?.querySelector<HTMLMetaElement>('meta[name=velmora]')?.content
export const settings: PageSettings = JSON.parse(settingsJson || '{}')

/** Without a slash at its end. */
const web = settings.service ?? globalThis.location?.origin ?? ''

/** Where this page runs. */
export const edition = {
  /** The backend's address. Empty: accounts live on this device, and there is none. */
  backend: settings.hosted ? web : '',
  /** The platform's address on the web, for links that people share. */
  web,
  /** Whether this is the desktop's window, which can reach this computer through `velmoraDesktop`. */
  isDesktop: 'velmoraDesktop' in globalThis,
}

if (settings.hosted?.embedded) settings.hosted.databaseURL = `${web}?ns=${settings.hosted.projectId}`
