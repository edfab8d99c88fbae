import type { EngineError, EngineRoutes } from '../../common/coding'
import { t } from '../kernel/language'

type Filled = Record<string, string>
type Asking = <Route extends keyof EngineRoutes>(
  route: Route,
  places: Filled,
  body?: EngineRoutes[Route]['body'],
  folder?: string,
) => Promise<EngineRoutes[Route]['answer']>

/** A path as a part of an address. */
export const encoded = (path: string) => path.split('/').map(encodeURIComponent).join('/')

/**
 * Asks the engine that runs. `places` fills what stands in braces in the route; with a `folder` the request is about that
 * project's files.
 */
export const askEngine: Asking = (route, places, body, folder) => {
  const [method, path] = route.split(' ')
  const filled = path.replace(/\{(\w+)\}/g, (_, name) => encoded(places[name]))
  const query = new URLSearchParams(Object.entries(places).filter(([name]) => !path.includes(`{${name}}`)))
  if (folder !== undefined) query.set('location[directory]', folder)
  return window.velmoraCode!.request(method, query.size ? `${filled}?${query}` : filled, body) as never
}

let told: Promise<unknown> = Promise.resolve()

/** Tells the engine how to work from now on. No prompt goes out before it has taken that. */
export const tellEngine: Asking = (...asked) => {
  const answer = askEngine(...asked)
  told = Promise.allSettled([told, answer])
  return answer
}

export const engineIsTold = () => told

/** What an engine says of a failure, in the person's language where it is the engine's own. */
export const saidBy = ({ message, words }: EngineError) => (words ? t(words.text, words.values) : t(message))
