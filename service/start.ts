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
import { openPeople, tellRoles } from './api/people'
import { openPresence } from './api/presence'
import { Refusal } from './api/refusal'
import { type Backend, newApi } from './api/route'
import { addressOf, receiveFor } from './caller'
import { addConcierge } from './concierge'
import { addConsole } from './console'
import { addInstructions } from './console/instructions'
import { addIntegrations } from './console/integrations'
import { addKnowledgeSummary } from './console/knowledge'
import { addPlatformApis } from './console/model-apis'
import { addRooms } from './coop'
import { addChats } from './coop/chats'
import { addDocumentation } from './documentation'
import { type LiveDatabase, openLiveDatabase } from './hosted/database'
import { QUOTA, REPORTS_QUOTA, ROOM_QUOTA } from './hosted/database/quotas'
import { hostedVerifier, type Identity, openIdentity } from './hosted/identity'
import { remoteAccounts, remoteDatabase } from './hosted/remote'
import rules from './hosted/rules.json'
import { openServiceAccount } from './hosted/service-account'
import { giveVersions } from './hosted/versions'
import { openKnowledge } from './knowledge'
import { addToolServers } from './mcp'
import { answering, watchMemory } from './memory'
import { addAsides } from './models/aside'
import { addChat } from './models/chat'
import { addCompletions } from './models/completions'
import { addFeatures } from './models/features'
import { addImages } from './models/image'
import { openModels } from './models/offer'
import { addOwnApis } from './models/own-apis'
import { addPrograms } from './models/programs'
import { servePage } from './page'
import { addPublishing } from './publishing'
import { openSearch } from './search'
import { type Settings, SetupError } from './settings'
import { claimFolder, closeStore, openStore } from './store'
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
const closeToOthers = (folder: string) => {
  const { mode, uid } = statSync(folder)
  if (uid === process.getuid?.() && !(mode & 0o1000)) chmodSync(folder, 0o700)
}

const checkFolder = (folder: string) => {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    accessSync(folder, constants.W_OK)
    closeToOthers(folder)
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
const allowDesktop = (request: IncomingMessage, response: ServerResponse) => {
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
const STANDSTILL = 30_000

/** Length above which a response counts towards its caller's memory until it has been sent. */
const LONG = 64 * 1024

/** Starts everything: the page, the backend's routes, and the stand-ins for the hosted services, on one port. */
export const startService = async (settings: Settings, pageFolder: string) => {
  checkFolder(settings.data)
  let open = (_: RequestListener) => {}
  const opened = new Promise<RequestListener>(done => {
    open = done
  })
  const memory = watchMemory()
  /** Counts the memory of a request by the bytes that really arrive, whatever its Content-Length, and that of its response. */
  const shareOf = (request: IncomingMessage, response: ServerResponse) => {
    const share = memory.open(addressOf(request), () => response.destroy())
    const { push } = request
    request.push = (piece, encoding) => {
      share.hold(piece?.length ?? 0)
      return push.call(request, piece, encoding)
    }
    const { end } = response
    response.end = (...given: unknown[]) => {
      const [whole, ...more] = given
      if (!(typeof whole === 'string' || whole instanceof Uint8Array) || whole.length <= LONG)
        return Reflect.apply(end, response, given)
      // A string that waits to be sent takes four times the memory of its bytes.
      const bytes = typeof whole === 'string' ? Buffer.from(whole) : whole
      share.hold(bytes.length)
      return Reflect.apply(end, response, [bytes, ...more])
    }
    response.once('close', share.end)
    return share
  }
  const receive = receiveFor(settings)
  // A page that was left open may send requests before everything is ready: they wait for `opened`.
  const server = createServer(async (request, response) => {
    // A response may take minutes. But a client that stops in the middle of its request, or stops reading, is gone.
    response.on('timeout', () => {
      if (!request.complete || response.writableLength) response.destroy()
    })
    if (allowDesktop(request, response)) return
    const answer = await opened
    receive(request)
    answering.run(shareOf(request, response), () => answer(request, response))
  })
  server.timeout = STANDSTILL
  // The port first: a second service that is started by mistake must not touch the data of the running one.
  await listen(server, settings)
  const project = settings.FIREBASE_CONFIG
  const claim = project && settings.DATABASE_URL ? null : await claimFolder(settings.data)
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
  let places: Parameters<typeof openPresence>[0]
  let accounts: GuestAccounts & Pick<Identity, 'verify' | 'oldestSession'>
  if (project) {
    const ask = openServiceAccount(settings.FIREBASE_SERVICE_ACCOUNT!)
    const { setDisabled, ...remote } = remoteAccounts(project.projectId, ask)
    accounts = { ...remote, verify: hostedVerifier(project.projectId) }
    live = remoteDatabase(project.databaseURL, ask)
    places = [{ end: uid => setDisabled(uid, true), letIn: uid => setDisabled(uid, false) }]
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
      return members.has(part) ? QUOTA : guests.has(part) ? 256 * 1024 : 16 * 1024
    }
    database = await openLiveDatabase({ store, rules, verify: identity.verify, quotaOf, memory })
    live = database
    places = [{ end: identity.endSessions }, { end: database.disconnect }]
  }
  const cantUse = (error: Error) => {
    if (!project || error instanceof LibsqlError) throw error
    throw new SetupError(
      `The hosted project can't be used (${error.message}). Check FIREBASE_CONFIG and FIREBASE_SERVICE_ACCOUNT.`,
    )
  }
  await giveVersions(live).catch(cantUse)
  if (database) {
    server.on('upgrade', receive)
    database.attach(server)
  }

  const access = await openAccess(store)
  await access.organisations.adopt()
  const people = await openPeople(store)
  const presence = openPresence(places, settings.DATABASE_URL ? members.disabledOf : undefined)
  const devices = await openDevices(store, accounts.oldestSession)
  const tryCode = await openAttempts(store)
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
    presence,
    people,
    tryCode,
  }
  await tellRoles(backend).catch(cantUse)
  await people.catchUp(backend, async uid => identity?.emailOf(uid)).catch(cantUse)
  const tidying = keepTidy(backend, accounts)
  const models = await openModels(settings, store, access)
  const page = servePage(pageFolder, settings)
  const device = settings.VELMORA_ACCOUNTS === 'device'
  if (!device) {
    await addInvites(backend)
    addConsole(backend, models)
    addRooms(backend)
    await addChats(backend, models.vendors)
    const instructions = await addInstructions(backend, models)
    addFeatures(backend, models, instructions)
    addDevices(backend, devices)
    addOwnApis(backend, models)
    addPlatformApis(backend, models)
    const search = await openSearch(backend, models.vendors)
    addChat(backend, models, instructions, await openKnowledge(backend, models), search)
    addAsides(backend, models, instructions)
    await addImages(backend, models)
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
    const answer = (await page(c.req.raw)) ?? (device ? null : await database?.rest(c.req.raw))
    if (answer) return answer
    // Old and mistyped addresses lead to the start page.
    if (c.req.method === 'GET' && c.req.header('accept')?.includes('text/html')) return c.redirect('/')
    throw new Refusal(404, 'Este endereço não existe.')
  })
  open(getRequestListener(app.fetch))

  const invite = device ? null : await foundingInvite(backend).catch(cantUse)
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
      await models.close()
      await access.close()
      people.close()
      presence.close()
      await closeStore(store)
      claim?.close()
    },
  }
}

export type Service = Awaited<ReturnType<typeof startService>>
