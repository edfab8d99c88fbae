import type { Switches } from '../../common/access'
import { ROLES, type Role } from '../../common/invites'
import type { ModelProvider } from '../../common/models'
import { type Member, payerOf } from '../api/members'
import { Refusal } from '../api/refusal'
import { report } from '../log'
import type { Store } from '../store'
import { openOrganisations } from './organisations'
import { openQuestions } from './questions'
import { type AccessSettings, effectiveRights, limitedBy } from './rights'
import { openUsage, sharedUsageId, type UsageCounts, type UsageKey } from './usage'

/** What a request to a model is: a prompt, what follows from one (an agent's next step, a title, a summary), or a picture. */
export type RequestKind = 'prompt' | 'step' | 'aside' | 'summary' | 'picture'

/** An API whose use is counted. */
export interface CountedApi extends Pick<ModelProvider, 'id' | 'label'> {
  /** The caller has added the API, and pays for it. */
  isOwn?: boolean
}

/** A request that was let through, and counted. */
export interface Expense {
  /** Replaces the estimated tokens by the real number. */
  setTokens(tokens: number): void
  /** Takes the request off again, because it failed. */
  refund(): void
  /** Where the request was counted. Stored with tasks that can fail much later, so that they can be refunded. */
  usageKey: UsageKey
}

/** Steps of an agent that are free with each prompt. */
const FREE_STEPS = 12

/**
 * Short answers, such as titles, that are free with each prompt. A summary is long, and uses up all of them. Further ones count
 * as prompts, or are refused where a limit is set.
 */
const FREE_SIDE_JOBS = 4

/** Tokens that an answer counts as until it is complete, so that a limit also holds for a hundred requests at once. */
const ESTIMATED_ANSWER_TOKENS = 1000

/** The daily limit for all messages of a person, unless an administrator has set another one. */
const DAILY_MESSAGES = 100_000

/** The column in which each kind is counted, and by how much. */
const COUNTED_AS: Record<RequestKind, [keyof UsageCounts, number]> = {
  prompt: ['messages', 1],
  step: ['steps', 1],
  aside: ['asides', 1],
  summary: ['asides', FREE_SIDE_JOBS],
  picture: ['images', 1],
}

/** The refusal at each limit. */
const LIMIT_REACHED = {
  all: 'Você chegou ao limite diário de mensagens ({n}). Ele recomeça em {horas} h.',
  messages: 'Você chegou ao limite diário de mensagens com {api} ({n}). Ele recomeça em {horas} h.',
  tokens: 'Você chegou ao limite diário de tokens com {api} ({n}). Ele recomeça em {horas} h.',
  images: 'Você chegou ao limite diário de imagens ({n}). Ele recomeça em {horas} h.',
  asides: 'Nomes e resumos acompanham as suas mensagens. Os próximos vêm com a próxima mensagem.',
}
const HOST_LIMIT_REACHED = 'O limite diário do anfitrião acabou. Ele recomeça em {horas} h.'
const SPONSOR_LIMIT_REACHED =
  'Sua conta divide um limite diário com as outras que a mesma pessoa convidou, e ele acabou. Ele recomeça em {horas} h; para ter um limite só seu, fale com quem administra o Velmora.'

/** The one place that decides what somebody may use, and how much of it. */
export const openAccess = async (store: Store, now = Date.now) => {
  const organisations = await openOrganisations(store)
  const usage = await openUsage(store, now)
  const questions = await openQuestions(store, now)
  await store.makeTables({
    personal_rights: 'uid text primary key, grants text not null, features text not null',
    platform_settings: 'name text primary key, value text not null',
  })
  const setting = async <T>(name: string, otherwise: T): Promise<T> => {
    const [row] = (await store.execute('select value from platform_settings where name = ?', [name])).rows
    return row ? JSON.parse(row.value) : otherwise
  }
  const saveSetting = async (name: string, value: unknown) => {
    await store.execute('insert or replace into platform_settings values (?, ?)', [name, JSON.stringify(value)])
  }
  const defaultsOf = (role: Role) => setting<Switches>(`features/${role}`, {})
  /** Messages that anybody may send in a day, to all APIs together. */
  const dailyMessages = () => setting('dailyMessages', DAILY_MESSAGES)

  /** What was set for one person alone. */
  const personal = async (uid: string): Promise<AccessSettings> => {
    const [row] = (await store.execute('select grants, features from personal_rights where uid = ?', [uid])).rows
    return {
      grants: JSON.parse(row?.grants ?? '{}'),
      features: JSON.parse(row?.features ?? '{}'),
    }
  }

  const rightsOf = async (person: Member) => {
    const { uid, role, orgId } = payerOf(person)
    const [own, platform, organisation, profiles] = await Promise.all([
      personal(uid),
      defaultsOf(role),
      orgId ? organisations.get(orgId) : undefined,
      orgId ? organisations.profiles(orgId) : undefined,
    ])
    return effectiveRights({
      own,
      role: profiles?.[role],
      standard: platform,
      ceiling: organisation && { grants: organisation.ceiling, features: organisation.features },
    })
  }

  return {
    organisations,
    usage,
    rightsOf,
    personal,
    /**
     * Counts one request to an API, or throws a refusal that names the limit and when it ends. `questionTokens` estimates what
     * the request sends. `question` is the person's last one to an agent: a step for a question that wasn't counted, or was
     * answered already, counts as a prompt.
     */
    async countRequest(
      person: Member,
      { id, label, isOwn }: CountedApi,
      kind: RequestKind,
      questionTokens = 0,
      question?: string,
    ): Promise<Expense> {
      const payer = payerOf(person)
      const { uid } = payer
      const sponsor = isOwn ? undefined : payer.sponsor
      // All accounts with the same sponsor share one limit. It is as high as the sponsor's own limit, which stays untouched.
      const usageOwner = sponsor ? { ...sponsor, uid: sharedUsageId(sponsor.uid) } : payer
      const api = kind === 'picture' ? 'image' : id
      const [ownRights, sponsorRights, all, isKnownQuestion] = await Promise.all([
        rightsOf(person),
        sponsor && rightsOf(sponsor),
        dailyMessages(),
        kind !== 'step' || question === undefined || questions.has(uid, question),
      ])
      const {
        dailyMessages: messages,
        dailyTokens,
        dailyImages: images,
      } = limitedBy(ownRights.quota(api), sponsorRights?.quota(api))
      const limits = { steps: FREE_STEPS, asides: FREE_SIDE_JOBS, all, messages, tokens: dailyTokens, images }
      const tokens = kind === 'picture' ? 0 : questionTokens + ESTIMATED_ANSWER_TOKENS
      let [column, amount] = COUNTED_AS[isKnownQuestion ? kind : 'prompt']
      let outcome = await usage.add(usageOwner, api, { [column]: amount, tokens }, limits)
      // Beyond the free ones, steps count as prompts. So do asides, but only if no limit is set: nobody has asked for them.
      const isLimited = messages || dailyTokens || all < DAILY_MESSAGES
      if (outcome === 'steps' || (outcome === 'asides' && !isLimited)) {
        ;[column, amount] = COUNTED_AS.prompt
        outcome = await usage.add(usageOwner, api, { [column]: amount, tokens }, limits)
      }
      if (typeof outcome === 'string') {
        const horas = Math.ceil(24 - (now() % 86_400_000) / 3_600_000)
        if (person.host) throw new Refusal(429, HOST_LIMIT_REACHED, { horas })
        if (sponsor) throw new Refusal(429, SPONSOR_LIMIT_REACHED, { horas })
        throw new Refusal(429, LIMIT_REACHED[outcome as keyof typeof LIMIT_REACHED], {
          n: limits[outcome],
          api: label || id,
          horas,
        })
      }
      const usageKey = outcome
      const isNewQuestion = question !== undefined && (kind === 'prompt' || !isKnownQuestion)
      if (isNewQuestion) await questions.add(uid, question)
      return {
        usageKey,
        setTokens: spent => usage.correct(usageKey, { tokens: spent - tokens }),
        refund() {
          usage.correct(usageKey, { [column]: -amount, tokens: -tokens })
          if (isNewQuestion) questions.remove(uid, question).catch(error => report('[service] Usage', error))
        },
      }
    },
    /**
     * Counts a search that a model has asked for, on the web or in image banks. It may cost money or use up a limit, so it counts
     * as a step.
     */
    async countSearch(person: Member, api: CountedApi) {
      if (!(await rightsOf(person)).features.busca) {
        throw new Refusal(403, 'A busca na web está desligada para a sua conta.')
      }
      const expense = await this.countRequest(person, api, 'step')
      expense.setTokens(0)
    },
    /** To be called when an agent has answered a question: further steps for it then count as prompts. */
    endQuestion: (person: Member, question: string) => questions.remove(payerOf(person).uid, question),
    /** Fields that are left out keep their value. */
    async setPersonal(uid: string, { grants, features }: Partial<AccessSettings>) {
      const json = (value?: object) => (value ? JSON.stringify(value) : null)
      await store.execute(
        `insert into personal_rights values (?1, coalesce(?2, '{}'), coalesce(?3, '{}'))
          on conflict do update set grants = coalesce(?2, grants), features = coalesce(?3, features)`,
        [uid, json(grants), json(features)],
      )
    },
    /** What the platform gives each role. */
    async roleDefaults(): Promise<Partial<Record<Role, Switches>>> {
      return Object.fromEntries(await Promise.all(ROLES.map(async role => [role, await defaultsOf(role)])))
    },
    setRoleDefaults: (role: Role, features: Switches) => saveSetting(`features/${role}`, features),
    dailyMessages,
    setDailyMessages: (most: number) => saveSetting('dailyMessages', most),
    close: usage.flush,
  }
}

export type Access = Awaited<ReturnType<typeof openAccess>>
