import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import * as v from 'valibot'
import { ApiEntry } from './models/provider'

/** A problem that the operator can fix. Its message is one clear line, which is shown without a stack trace. */
export class SetupError extends Error {}

const text = v.optional(v.string(), '')
const address = v.optional(v.pipe(v.string(), v.regex(/^(https?:\/\/\S+)?$/, 'takes a web address')), '')
const choice = <T extends string>(...options: T[]) => v.optional(v.picklist(options, `takes ${options.join(' or ')}`))
const json = <S extends v.GenericSchema>(schema: S) =>
  v.optional(
    v.pipe(
      v.string(),
      v.rawTransform(({ dataset: { value }, addIssue, NEVER }) => {
        try {
          return JSON.parse(value.trimStart().startsWith('{') ? value : readFileSync(value, 'utf8'))
        } catch {
          addIssue({ message: 'takes JSON, or the path of a file with it' })
          return NEVER
        }
      }),
      schema,
    ),
  )

const seconds = (defaultValue: string) =>
  v.optional(
    v.pipe(
      v.string(),
      v.transform(Number),
      v.check(value => value > 0, 'takes a number of seconds'),
    ),
    defaultValue,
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
  /** Where people read how to get a model server of their own. */
  LOCAL_GUIDE_URL: address,
  /** The address of a JSON file with the desktop's latest version: {"version": "1.5.7", "url": "…"}. */
  VELMORA_RELEASES: address,
  /** Where to look for an Ollama while no model API is set up for the platform. */
  OLLAMA_HOST: v.optional(v.string(), '127.0.0.1:11434'),
  /** Whether people may add model servers of this machine and its private network. */
  MODEL_PRIVATE: choice('0', '1'),
  /** How long a model may be silent before its request counts as lost. */
  MODEL_SILENCE_SECONDS: seconds('180'),
  /** How long an API's own list of models is cached. */
  MODEL_LIST_SECONDS: seconds('86400'),
  /**
   * For trials: one server in the place of all project tools, team chats, web searches and image banks, each at the path
   * /<its host>.
   */
  TASK_TOOLS_URL: address,
  /**
   * An e-mail or web address of the operator. It is sent with searches in the free encyclopedia, whose limit it raises, and in
   * its image bank.
   */
  SEARCH_CONTACT: v.optional(
    v.pipe(v.string(), v.regex(/^[\x21-\x7e]*$/, 'takes an e-mail or web address, without spaces')),
    '',
  ),
  /** Keys of image banks. The concierge searches these before the one that needs no key. */
  PEXELS_KEY: text,
  UNSPLASH_KEY: text,
  EMAILJS_PUBLIC_KEY: text,
  EMAILJS_SERVICE_ID: text,
  EMAILJS_TEMPLATE_ID: text,
})

/** Whether a variable is Velmora's own. OLLAMA_HOST isn't: it belongs to Ollama, and other programs need it too. */
const isOwn = (name: string) =>
  /^(MODEL_API|VELMORA)_/.test(name) || (Object.hasOwn(Environment.entries, name) && name !== 'OLLAMA_HOST')

/** The environment for other programs that Velmora starts: without its settings, since they hold keys. */
export const withoutSettings = (environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(environment).filter(([name]) => !isOwn(name)))

/** Variables that look like settings but are none. A misspelt VELMORA_DATA would silently put the data elsewhere. */
export const unknownSettings = (environment: NodeJS.ProcessEnv) =>
  Object.entries(environment).flatMap(([name, value]) => {
    const isKnown = Object.hasOwn(Environment.entries, name) || /^MODEL_API_./.test(name)
    return value && /^(VELMORA_|MODEL_API)/.test(name) && !isKnown ? [name] : []
  })

export type Settings = v.InferOutput<typeof Environment> & {
  /** The data folder, as a full path. */
  data: string
  /** The model APIs that the environment sets up for everybody. */
  modelApis: ApiEntry[]
  /** Whether people may add private model servers: by MODEL_PRIVATE, or else only while no other machine reaches the service. */
  privateModels: boolean
}

/**
 * Each variable `MODEL_API_<ID>` sets up one model API for everybody, as JSON with the fields of `ApiEntry`:
 *
 *     MODEL_API_OPENAI='{"baseUrl":"https://api.openai.com/v1","apiKey":"sk-…","models":["gpt-6.1-terra"],"vision":true}'
 *     MODEL_API_OLLAMA='{"baseUrl":"http://192.168.0.20:11434/v1"}'
 *
 * Without `models`, the API's own list is used. The API that was set up first is the standard one, as long as nobody chooses or
 * adds another.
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
    const parsed = v.safeParse(ApiEntry, { shared: true, ...given, id })
    if (parsed.success) return [parsed.output]
    throw new SetupError(`${name} can't be used because of its ${v.getDotPath(parsed.issues[0]) ?? 'form'}. ${example}`)
  })

export const readSettings = (environment: Record<string, string | undefined>): Settings => {
  // An empty variable counts as not set.
  const given = Object.fromEntries(Object.entries(environment).filter(([, value]) => value !== ''))
  const parsed = v.safeParse(Environment, given)
  if (!parsed.success) {
    const [issue] = parsed.issues
    const [name, ...inside] = v.getDotPath(issue)!.split('.')
    // A JSON value may hold a key, so no message repeats it.
    const value = inside.length || issue.type === 'raw_transform' ? '' : ` It is "${environment[name]}".`
    throw new SetupError(`${[name, ...inside].join('.')}: ${issue.message}.${value}`)
  }
  const settings = parsed.output
  if (settings.FIREBASE_CONFIG && !settings.FIREBASE_SERVICE_ACCOUNT) {
    throw new SetupError(
      'FIREBASE_SERVICE_ACCOUNT: needed with FIREBASE_CONFIG, so that the service can write invitations.',
    )
  }
  const isLocalOnly = /^(127\.|localhost$|::1$)/.test(settings.HOST) && settings.VELMORA_PROXY !== '1'
  return {
    ...settings,
    data: resolve(settings.VELMORA_DATA),
    modelApis: modelApisIn(given),
    privateModels: settings.MODEL_PRIVATE ? settings.MODEL_PRIVATE === '1' : isLocalOnly,
  }
}
