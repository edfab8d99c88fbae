import { accessSync, chmodSync, constants, mkdirSync, statSync } from 'node:fs'
import { createServer, type IncomingMessage, type RequestListener, type Server, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { getRequestListener } from '@hono/node-server'
import { LibsqlError } from '@libsql/client'
import { DESKTOP_ORIGIN } from '../common/desktop'
import { openAccess } from './access'
import { openAttempts } from './api/attempts'
import { addDevices, openDevices } from './api/devices'
import { openGuests } from './api/guests'
import { addInvites, foundingInvite } from './api/invites'
import { openMembers } from './api/members'
import { openPeople, publishRoles } from './api/people'
import { Refusal } from './api/refusal'
import { openRepeats } from './api/repeats'
import { type Backend, newApi } from './api/route'
import { openSessions } from './api/sessions'
import { addressOf, newAddressResolver } from './caller'
import { addConcierge } from './concierge'
import { addConsole } from './console'
import { addInstructions } from './console/instructions'
import { addIntegrations } from './console/integrations'
import { addKnowledgeSummary } from './console/knowledge'
import { addPlatformApis } from './console/model-apis'
import { addRooms } from './coop'
import { addTeamChats } from './coop/team-chats'
import { addDocumentation } from './documentation'
import { type LiveDatabase, openLiveDatabase } from './hosted/database'
import { ACCOUNT_QUOTA, REPORTS_QUOTA, ROOM_QUOTA } from './hosted/database/quotas'
import { hostedVerifier, type Identity, openIdentity } from './hosted/identity'
import { remoteAccounts, remoteDatabase } from './hosted/remote'
import rules from './hosted/rules.json'
import { openServiceAccount } from './hosted/service-account'
import { addMissingVersions } from './hosted/versions'
import { openKnowledge } from './knowledge'
import { addToolServers } from './mcp'
import { memoryShare, watchMemory } from './memory'
import { addChat } from './models/chat'
import { addCompletions } from './models/completions'
import { addFeatures } from './models/features'
import { addImages } from './models/image'
import { openModels } from './models/models'
import { addOwnApis } from './models/own-apis'
import { addPrograms } from './models/programs'
import { addSideJobs } from './models/side-jobs'
import type { SlowPictures } from './models/slow-pictures'
import { servePage } from './page'
import { addPublishing } from './publishing'
import { openSearch } from './search'
import { type Settings, SetupError } from './settings'
import { closeStore, lockFolder, openStore } from './store'
import { addTasks } from './tasks'
import { type GuestAccounts, keepTidy } from './tidy'

const listen = (server: Server, { PORT, HOST }: Settings) =>
  new Promise<void>((done, fail) => {
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE')
        fail(new SetupError(`Port ${PORT} is taken. Stop what uses it, or set PORT to another one.`))
      else fail(new SetupError(`The service can't listen on ${HOST}:${PORT} (${error.message}). Check HOST and PORT.`))
    })
    server.listen(PORT, HOST, done)
  })

/** The data folder holds unencrypted conversations. One with the sticky bit, such as /tmp, is shared on purpose. */
const makePrivate = (folder: string) => {
  const { mode, uid } = statSync(folder)
  if (uid === process.getuid?.() && !(mode & 0o1000)) chmodSync(folder, 0o700)
}

const checkFolder = (folder: string) => {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    accessSync(folder, constants.W_OK)
    makePrivate(folder)
  } catch (error) {
    throw new SetupError(
      `The data folder ${folder} can't be written (${(error as NodeJS.ErrnoException).code}). Set VELMORA_DATA to another one.`,
    )
  }
}

/**
 * Sets CORS headers for the desktop's page, which has an origin of its own. This happens before any route runs, so that
 * streamed responses have them too. Returns true for a preflight request, which is then answered.
 */
const handleDesktopCors = (request: IncomingMessage, response: ServerResponse) => {
  if (request.headers.origin !== DESKTOP_ORIGIN) return false
  response.setHeader('Access-Control-Allow-Origin', DESKTOP_ORIGIN)
  response.setHeader('Vary', 'Origin')
  if (request.method !== 'OPTIONS') return false
  response.setHeader('Access-Control-Allow-Methods', 'GET, POST, PUT, PATCH, DELETE')
  response.setHeader('Access-Control-Allow-Headers', request.headers['access-control-request-headers'] ?? '')
  response.setHeader('Access-Control-Max-Age', '7200')
  response.writeHead(204).end()
  return true
}

/** Milliseconds without a byte after which a connection is closed in the middle of a request or response. */
const STALL_TIMEOUT_MS = 30_000

/** Length above which a response counts towards its caller's memory until it has been sent. */
const LONG_RESPONSE_LENGTH = 64 * 1024

/** Starts everything on one port: the page, the backend's routes and, without a hosted project, stand-ins for its services. */
export const startService = async (settings: Settings, pageFolder: string) => {
  checkFolder(settings.data)
  let setReady = (_: RequestListener) => {}
  const ready = new Promise<RequestListener>(done => {
    setReady = done
  })
  const memory = watchMemory()
  /** Counts the memory of a request by the bytes that really arrive, whatever its Content-Length, and that of its response. */
  const openMemoryShare = (request: IncomingMessage, response: ServerResponse) => {
    const share = memory.open(addressOf(request), () => response.destroy())
    const { push } = request
    request.push = (piece, encoding) => {
      share.hold(piece?.length ?? 0)
      return push.call(request, piece, encoding)
    }
    const { end } = response
    response.end = (...args: unknown[]) => {
      const [body, ...more] = args
      if (!(typeof body === 'string' || body instanceof Uint8Array) || body.length <= LONG_RESPONSE_LENGTH)
        return Reflect.apply(end, response, args)
      // A string that waits to be sent takes four times the memory of its bytes.
      const bytes = typeof body === 'string' ? Buffer.from(body) : body
      share.hold(bytes.length)
      return Reflect.apply(end, response, [bytes, ...more])
    }
    response.once('close', share.end)
    return share
  }
  const resolveAddress = newAddressResolver(settings)
  // A page that was left open may send requests before everything is ready: they wait for `ready`.
  const server = createServer(async (request, response) => {
    // A response may take minutes. But a client that stops in the middle of its request, or stops reading, is gone.
    response.on('timeout', () => {
      if (!request.complete || response.writableLength) response.destroy()
    })
    if (handleDesktopCors(request, response)) return
    const answer = await ready
    resolveAddress(request)
    memoryShare.run(openMemoryShare(request, response), () => answer(request, response))
  })
  server.timeout = STALL_TIMEOUT_MS
  // The port first: a second service that is started by mistake must not touch the data of the running one.
  await listen(server, settings)
  const project = settings.FIREBASE_CONFIG
  const folderLock = project && settings.DATABASE_URL ? null : await lockFolder(settings.data)
  const secrets = join(settings.data, 'secrets')
  const store = await openStore(
    settings.data,
    settings.DATABASE_URL ? { url: settings.DATABASE_URL, token: settings.DATABASE_TOKEN } : undefined,
  )

  const members = await openMembers(store)
  const guests = await openGuests(store)
  let identity: Identity | null = null
  let database: LiveDatabase | null = null
  let live: Backend['live']
  let sessionHolders: Parameters<typeof openSessions>[0]
  let accounts: GuestAccounts & Pick<Identity, 'verify' | 'oldestSession'>
  if (project) {
    const projectFetch = openServiceAccount(settings.FIREBASE_SERVICE_ACCOUNT!)
    const { setDisabled, ...remote } = remoteAccounts(project.projectId, projectFetch)
    accounts = { ...remote, verify: hostedVerifier(project.projectId) }
    live = remoteDatabase(project.databaseURL, projectFetch)
    sessionHolders = [{ end: uid => setDisabled(uid, true), letIn: uid => setDisabled(uid, false) }]
  } else {
    identity = await openIdentity({
      store,
      secretFolder: secrets,
      projectId: 'velmora',
      isMember: members.has,
      isDisabled: members.isDisabled,
    })
    accounts = identity
    // Anybody may sign up. Without an invitation, an account can only store a profile; a room's guest also a photo.
    const quotaOf = (part: string) => {
      if (part.startsWith('rooms/')) return ROOM_QUOTA
      if (part.startsWith('reports/')) return REPORTS_QUOTA
      return members.has(part) ? ACCOUNT_QUOTA : guests.has(part) ? 256 * 1024 : 16 * 1024
    }
    database = await openLiveDatabase({ store, rules, verify: identity.verify, quotaOf, memory })
    live = database
    sessionHolders = [{ end: identity.endSessions }, { end: database.disconnect }]
  }
  const throwSetupError = (error: Error) => {
    if (!project || error instanceof LibsqlError) throw error
    throw new SetupError(
      `The hosted project can't be used (${error.message}). Check FIREBASE_CONFIG and FIREBASE_SERVICE_ACCOUNT.`,
    )
  }
  await addMissingVersions(live).catch(throwSetupError)
  if (database) {
    server.on('upgrade', resolveAddress)
    database.attach(server)
  }

  const access = await openAccess(store)
  await access.organisations.addMissing()
  const people = await openPeople(store)
  const sessions = openSessions(sessionHolders, settings.DATABASE_URL ? members.filterDisabled : undefined)
  const devices = await openDevices(store, accounts.oldestSession)
  const tryCode = await openAttempts(store)
  const doOnce = await openRepeats(store)
  const app = newApi()
  const backend: Backend = {
    app,
    settings,
    store,
    live,
    verify: accounts.verify,
    verifyDevice: devices.verify,
    members,
    guests,
    access,
    sessions,
    people,
    tryCode,
    doOnce,
  }
  await publishRoles(backend).catch(throwSetupError)
  await people.addMissing(backend, async uid => identity?.emailOf(uid)).catch(throwSetupError)
  const tidying = keepTidy(backend, accounts)
  const models = await openModels(settings, store, access)
  const page = servePage(pageFolder, settings)
  const isDeviceOnly = settings.VELMORA_ACCOUNTS === 'device'
  let slowPictures: SlowPictures | null = null
  if (!isDeviceOnly) {
    await addInvites(backend)
    addConsole(backend, models)
    addRooms(backend)
    await addTeamChats(backend, models.vendors)
    const instructions = await addInstructions(backend, models)
    addFeatures(backend, models, instructions)
    addDevices(backend, devices)
    addOwnApis(backend, models)
    addPlatformApis(backend, models)
    const search = await openSearch(backend, models.vendors)
    addChat(backend, models, instructions, await openKnowledge(backend, models), search)
    addSideJobs(backend, models, instructions)
    slowPictures = await addImages(backend, models, memory)
    addCompletions(backend, models)
    addPrograms(backend, models, search)
    addConcierge(backend, models)
    await addPublishing(backend)
    addIntegrations(backend, await addTasks(backend, models.vendors))
    addKnowledgeSummary(backend)
    addDocumentation(backend)
    await addToolServers(backend)
    if (identity) app.route('/', identity.routes)
  }
  app.all('*', async c => {
    const answer = (await page(c.req.raw)) ?? (isDeviceOnly ? null : await database?.rest(c.req.raw))
    if (answer) return answer
    // Old and mistyped addresses lead to the start page.
    if (c.req.method === 'GET' && c.req.header('accept')?.includes('text/html')) return c.redirect('/')
    throw new Refusal(404, 'Este endereço não existe.')
  })
  setReady(getRequestListener(app.fetch))

  const invite = isDeviceOnly ? null : await foundingInvite(backend).catch(throwSetupError)
  const address = server.address() as { port: number }
  const host = ['0.0.0.0', '::'].includes(settings.HOST) ? '127.0.0.1' : settings.HOST
  return {
    url: `http://${host.includes(':') ? `[${host}]` : host}:${address.port}`,
    /** The code for the first administrator, as long as the platform has none. */
    invite,
    /** The parts that tests look into. */
    backend,
    /** Removes outdated data right away, which otherwise happens once a day. */
    tidy: tidying.tidy,
    routes: app.routes.map(({ path }) => path),
    async close() {
      const closed = new Promise(done => server.close(done))
      await tidying.close()
      await database?.close()
      server.closeAllConnections()
      await closed
      await slowPictures?.close()
      await models.close()
      await access.close()
      people.close()
      sessions.close()
      await closeStore(store)
      folderLock?.close()
    },
  }
}

export type Service = Awaited<ReturnType<typeof startService>>
