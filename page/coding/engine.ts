import type { EngineError, EngineRoutes } from '../../common/coding'
import { t } from '../kernel/language'

type RouteValues = Record<string, string>
type EngineCall = <Route extends keyof EngineRoutes>(
  route: Route,
  values: RouteValues,
  body?: EngineRoutes[Route]['body'],
  folder?: string,
) => Promise<EngineRoutes[Route]['answer']>

/** Encodes a file path for a URL, keeping its slashes. */
export const encodedPath = (path: string) => path.split('/').map(encodeURIComponent).join('/')

/**
 * Sends a request to the running engine. `values` fills the `{names}` in the route, and its other entries go into the query.
 * `folder` is that of the project whose files the request is about.
 */
export const askEngine: EngineCall = (route, values, body, folder) => {
  const [method, path] = route.split(' ')
  const filled = path.replace(/\{(\w+)\}/g, (_, name) => encodedPath(values[name]))
  const query = new URLSearchParams(Object.entries(values).filter(([name]) => !path.includes(`{${name}}`)))
  if (folder !== undefined) query.set('location[directory]', folder)
  return window.velmoraCode!.request(method, query.size ? `${filled}?${query}` : filled, body) as never
}

let settingsSent: Promise<unknown> = Promise.resolve()

/** Like `askEngine`, for settings: no prompt is sent before the engine has answered. */
export const sendSetting: EngineCall = (...request) => {
  const answer = askEngine(...request)
  settingsSent = Promise.allSettled([settingsSent, answer])
  return answer
}

export const settingsApplied = () => settingsSent

/** An engine's error message, translated if it is one of our own. */
export const errorText = ({ message, words }: EngineError) => (words ? t(words.text, words.values) : t(message))
