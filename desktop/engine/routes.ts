import type { EngineRoutes } from '../../common/coding'

/** A request: the parts of its path for which the route has names, its query and its body. */
export interface RouteRequest<Body = unknown> {
  id: string
  request: string
  path: string
  query: URLSearchParams
  body: Partial<Body>
}

/** Handlers by route. Each field of a request's body may be missing. */
export type RouteHandlers = {
  [Name in keyof EngineRoutes]?: (
    call: RouteRequest<EngineRoutes[Name]['body']>,
  ) => EngineRoutes[Name]['answer'] | Promise<EngineRoutes[Name]['answer']>
}

const routePattern = (name: string) =>
  new RegExp(`^${name.replace(/\{(\w+)\}/g, (_, part) => (part === 'path' ? '(?<path>.*)' : `(?<${part}>[^/]+)`))}$`)

/** Creates a function that calls the handler for a request, or returns undefined if there is none. */
export const newRouter = (handlers: RouteHandlers) => {
  const routes = Object.entries(handlers).map(([name, answer]) => ({ pattern: routePattern(name), answer }))
  return (metodo: string | undefined, rota: string, corpo: unknown) => {
    const [route, query = ''] = rota.split(/\?(.*)/s)
    for (const { pattern, answer } of routes) {
      const match = `${(metodo ?? 'GET').toUpperCase()} ${route}`.match(pattern)
      if (!match) continue
      const parts = Object.entries(match.groups ?? {}).map(([name, value]) => [name, decodeURIComponent(value)])
      const request = { ...Object.fromEntries(parts), query: new URLSearchParams(query), body: corpo ?? {} }
      return Promise.resolve((answer as (call: RouteRequest) => unknown)(request))
    }
  }
}
