import { join } from 'node:path'
import { type RunningService, startService } from '../basics'
import { startHostedProject } from './hosted-project'
import { startLibsqlServer } from './libsql-server'
import { startRoundRobin } from './round-robin'

type Project = Awaited<ReturnType<typeof startHostedProject>>
type SharedBackend = { project: Project; environment: Record<string, string> }

export interface ServiceCopies extends RunningService {
  copies: RunningService[]
  /** The copy that got the latest question to a model. */
  answering: () => RunningService
  project: Project
  /** The data folder of all copies. */
  folder: string
}

const sharedBackends = new Map<string, Promise<SharedBackend>>()

const startSharedBackend = async (folder: string): Promise<SharedBackend> => {
  const project = await startHostedProject()
  const database = await startLibsqlServer(join(folder, 'server.db'))
  const proxied = { VELMORA_PROXY: '1', MODEL_PRIVATE: '1' }
  return { project, environment: { ...proxied, ...project.environment, ...database } }
}

/** The hosted project and database for a data folder. They stay the same when the copies are restarted. */
export const sharedBackendOf = (folder: string) => {
  if (!sharedBackends.has(folder)) sharedBackends.set(folder, startSharedBackend(folder))
  return sharedBackends.get(folder)!
}

/** Starts several copies of the service on one hosted project and one libSQL server. */
export const startCopies = async ({ PORT, ...settings }: Record<string, string>, count = 2): Promise<ServiceCopies> => {
  const { project, environment } = await sharedBackendOf(settings.VELMORA_DATA)
  const copies: RunningService[] = []
  // One after the other, since the first creates the secrets that all share.
  for (let at = 0; at < count; at++) copies.push(await startService({ ...environment, ...settings }))
  const proxy = await startRoundRobin({
    copies: copies.map(({ url }) => url),
    project: project.url,
    port: Number(PORT ?? 0),
  })
  return {
    ...copies[0],
    url: proxy.url,
    output: () => copies.map(copy => copy.output()).join(''),
    async stop(signal) {
      proxy.close()
      await Promise.all(copies.map(copy => copy.stop(signal)))
    },
    copies,
    answering: () => copies[proxy.answering()],
    project,
    folder: settings.VELMORA_DATA,
  }
}
