import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import * as v from 'valibot'
import { ApiEntry } from './models/provider'

/** A problem that whoever runs the service can mend; its message is one clear line. */
export class SetupError extends Error {}

const text = v.optional(v.string(), '')
const choice = <T extends string>(...options: T[]) => v.optional(v.picklist(options, `takes ${options.join(' or ')}`))
const json = <S extends v.GenericSchema>(schema: S) =>
  v.optional(
    v.pipe(
      v.string(),
      v.transform(value => JSON.parse(value.trimStart().startsWith('{') ? value : readFileSync(value, 'utf8'))),
      schema,
    ),
  )

const seconds = (standard: string) =>
  v.optional(
    v.pipe(
      v.string(),
      v.transform(Number),
      v.check(value => value > 0, 'takes a number of seconds'),
    ),
    standard,
  )

const HostedProject = v.object({
  apiKey: v.string(),
  authDomain: v.string(),
  databaseURL: v.pipe(v.string(), v.url()),
  projectId: v.string(),
  storageBucket: v.optional(v.string()),
  messagingSenderId: v.optional(v.string()),
  appId: v.optional(v.string()),
})
const ServiceAccount = v.object({
  client_email: v.string(),
  private_key: v.string(),
  token_uri: v.optional(v.string()),
})

export type HostedProject = v.InferOutput<typeof HostedProject>
export type ServiceAccount = v.InferOutput<typeof ServiceAccount>

/** Every setting of the service, by the name that it has in the environment. */
const Environment = v.object({
  HOST: v.optional(v.string(), '127.0.0.1'),
  PORT: v.optional(
    v.pipe(
      v.string(),
      v.regex(/^\d{1,5}$/, 'takes a port number from 0 to 65535'),
      v.transform(Number),
      v.maxValue(65535, 'takes a port number from 0 to 65535'),
    ),
    '7230',
  ),
  VELMORA_DATA: v.optional(v.string(), 'data'),
  VELMORA_OPEN: choice('0', '1'),
  VELMORA_ACCOUNTS: choice('embedded', 'device'),
  VELMORA_PROXY: choice('0', '1'),
  FIREBASE_CONFIG: json(HostedProject),
  FIREBASE_SERVICE_ACCOUNT: json(ServiceAccount),
  APP_CHECK_RECAPTCHA_V3_SITE_KEY: text,
  DATABASE_URL: text,
  DATABASE_TOKEN: text,
  LOCAL_INVITES: text,
  LOCAL_SALT: text,
  /** Where to look for an Ollama while no model API is set up for the platform. */
  OLLAMA_HOST: v.optional(v.string(), '127.0.0.1:11434'),
  /** Whether people may add model servers of this machine and its private network. */
  MODEL_PRIVATE: choice('0', '1'),
  /** How long a model may be silent before its request counts as lost. */
  MODEL_SILENCE_SECONDS: seconds('180'),
  /** The time between two looks at an API's own list of models. */
  MODEL_LIST_SECONDS: seconds('86400'),
  EMAILJS_PUBLIC_KEY: text,
  EMAILJS_SERVICE_ID: text,
  EMAILJS_TEMPLATE_ID: text,
})

export type Settings = v.InferOutput<typeof Environment> & {
  /** The data folder, as a full path. */
  data: string
  /** The model APIs that the environment sets up for everybody. */
  modelApis: ApiEntry[]
  /** Allowed where only the own machine reaches the service, unless the setting says otherwise. */
  privateModels: boolean
}

/**
 * Each variable `MODEL_API_<ID>` sets up one model API for everybody, as JSON with the fields of `ApiEntry`:
 *
 *     MODEL_API_OPENAI='{"baseUrl":"https://api.openai.com/v1","apiKey":"sk-…","models":["gpt-4o"],"vision":true}'
 *     MODEL_API_OLLAMA='{"baseUrl":"http://192.168.0.20:11434/v1"}'
 *
 * Without `models`, the API's own list is used. The first API is the standard one.
 */
const modelApisIn = (environment: Record<string, string | undefined>) =>
  Object.entries(environment).flatMap(([name, value]) => {
    const id = name.match(/^MODEL_API_(.+)$/)?.[1]
    if (!id || !value) return []
    // The value holds a key, so no message repeats it.
    const example = `It takes JSON like {"baseUrl":"https://api.openai.com/v1","apiKey":"sk-…"}.`
    let given: object
    try {
      given = JSON.parse(value)
    } catch {
      throw new SetupError(`${name} is no JSON. ${example}`)
    }
    const read = v.safeParse(ApiEntry, { shared: true, ...given, id })
    if (read.success) return [read.output]
    throw new SetupError(`${name} can't be used because of its ${v.getDotPath(read.issues[0]) ?? 'form'}. ${example}`)
  })

export const readSettings = (environment: Record<string, string | undefined>): Settings => {
  // A name with nothing behind it counts as not set.
  const given = Object.fromEntries(Object.entries(environment).filter(([, value]) => value !== ''))
  let read: v.SafeParseResult<typeof Environment>
  try {
    read = v.safeParse(Environment, given)
  } catch (error) {
    throw new SetupError(`FIREBASE_CONFIG or FIREBASE_SERVICE_ACCOUNT can't be read: ${(error as Error).message}`)
  }
  if (!read.success) {
    const [issue] = read.issues
    const name = issue.path?.map(step => String((step as { key: unknown }).key)).join('.')
    throw new SetupError(`${name}: ${issue.message}. It is "${environment[name!.split('.')[0]] ?? ''}".`)
  }
  const settings = read.output
  if (settings.FIREBASE_CONFIG && !settings.FIREBASE_SERVICE_ACCOUNT) {
    throw new SetupError(
      'FIREBASE_SERVICE_ACCOUNT: needed with FIREBASE_CONFIG, so that the service can write invitations.',
    )
  }
  const alone = /^(127\.|localhost$|::1$)/.test(settings.HOST) && settings.VELMORA_PROXY !== '1'
  return {
    ...settings,
    data: resolve(settings.VELMORA_DATA),
    modelApis: modelApisIn(given),
    privateModels: settings.MODEL_PRIVATE ? settings.MODEL_PRIVATE === '1' : alone,
  }
}

/** A random secret of this service, made at its first start and kept outside the database, readable by its owner only. */
export const keptSecret = (folder: string, name: string, bytes = 32): Buffer => {
  mkdirSync(folder, { recursive: true })
  const file = join(folder, name)
  if (!existsSync(file)) writeFileSync(file, randomBytes(bytes).toString('base64'), { mode: 0o600, flag: 'wx' })
  return Buffer.from(readFileSync(file, 'utf8'), 'base64')
}
