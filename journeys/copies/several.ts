import { join } from 'node:path'
import { type Running, startOne } from '../ground'
import { startHostedProject } from './hosted-project'
import { startLibsqlServer } from './libsql-server'
import { startRoundRobin } from './round-robin'

type Project = Awaited<ReturnType<typeof startHostedProject>>
type Shared = { project: Project; environment: Record<string, string> }

export interface Several extends Running {
  copies: Running[]
  /** The copy that got the latest question to a model. */
  answering: () => Running
  project: Project
  /** The data folder of all copies. */
  folder: string
}

const begun = new Map<string, Promise<Shared>>()

const begin = async (folder: string): Promise<Shared> => {
  const project = await startHostedProject()
  const database = await startLibsqlServer(join(folder, 'server.db'))
  const proxied = { VELMORA_PROXY: '1', MODEL_PRIVATE: '1' }
  return { project, environment: { ...proxied, ...project.environment, ...database } }
}

/** The hosted project and database for a data folder. They stay the same when the copies are restarted. */
export const sharedBy = (folder: string) => {
  if (!begun.has(folder)) begun.set(folder, begin(folder))
  return begun.get(folder)!
}

/** Starts several copies of the service on one hosted project and one libSQL server. */
export const startSeveral = async ({ PORT, ...given }: Record<string, string>, count = 2): Promise<Several> => {
  const { project, environment } = await sharedBy(given.VELMORA_DATA)
  const copies: Running[] = []
  // One after the other, since the first creates the secrets that all share.
  for (let at = 0; at < count; at++) copies.push(await startOne({ ...environment, ...given }))
  const front = await startRoundRobin({
    copies: copies.map(({ url }) => url),
    project: project.url,
    port: Number(PORT ?? 0),
  })
  return {
    ...copies[0],
    url: front.url,
    output: () => copies.map(copy => copy.output()).join(''),
    async stop(signal) {
      front.close()
      await Promise.all(copies.map(copy => copy.stop(signal)))
    },
    copies,
    answering: () => copies[front.answering()],
    project,
    folder: given.VELMORA_DATA,
  }
}
