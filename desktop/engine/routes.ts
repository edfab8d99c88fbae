import type { EngineRoutes } from '../../common/coding'

/** A request: the parts of its path for which the route has names, its query and its body. */
export interface Call<Body = unknown> {
  id: string
  request: string
  path: string
  query: URLSearchParams
  body: Partial<Body>
}

/** Handlers by route. Each field of a request's body may be missing. */
export type Answers = {
  [Name in keyof EngineRoutes]?: (
    call: Call<EngineRoutes[Name]['body']>,
  ) => EngineRoutes[Name]['answer'] | Promise<EngineRoutes[Name]['answer']>
}

const newPattern = (name: string) =>
  new RegExp(`^${name.replace(/\{(\w+)\}/g, (_, part) => (part === 'path' ? '(?<path>.*)' : `(?<${part}>[^/]+)`))}$`)

/** Calls the handler for a request. Returns undefined if there is none. */
export const newRouter = (answers: Answers) => {
  const routes = Object.entries(answers).map(([name, answer]) => ({ pattern: newPattern(name), answer }))
  return (metodo: string | undefined, rota: string, corpo: unknown) => {
    const [route, query = ''] = rota.split(/\?(.*)/s)
    for (const { pattern, answer } of routes) {
      const found = `${(metodo ?? 'GET').toUpperCase()} ${route}`.match(pattern)
      if (!found) continue
      const parts = Object.entries(found.groups ?? {}).map(([name, value]) => [name, decodeURIComponent(value)])
      const call = { ...Object.fromEntries(parts), query: new URLSearchParams(query), body: corpo ?? {} }
      return Promise.resolve((answer as (call: Call) => unknown)(call))
    }
  }
}
