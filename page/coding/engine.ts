import type { EngineRoutes } from '../../common/coding'

type Filled = Record<string, string>

/**
 * Asks the engine that runs. `places` fills what stands in braces in the route; with a `folder` the request is about that
 * project's files.
 */
export const askEngine = <Route extends keyof EngineRoutes>(
  route: Route,
  places: Filled,
  body?: EngineRoutes[Route]['body'],
  folder?: string,
) => {
  const [method, path] = route.split(' ')
  const encoded = (text: string) => text.split('/').map(encodeURIComponent).join('/')
  const filled = path.replace(/\{(\w+)\}/g, (_, name) => encoded(places[name]))
  const rest = Object.entries(places).filter(([name]) => !path.includes(`{${name}}`))
  if (folder !== undefined) rest.push(['location[directory]', folder])
  const query = rest.map(([name, value]) => `${encodeURIComponent(name)}=${encodeURIComponent(value)}`).join('&')
  const asked = window.velmoraCode!.request(method, query ? `${filled}?${query}` : filled, body)
  return asked as Promise<EngineRoutes[Route]['answer']>
}
