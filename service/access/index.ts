import type { Switches } from '../../common/access'
import { ROLES, type Role } from '../../common/invites'
import type { ModelProvider } from '../../common/models'
import { type Member, payerOf } from '../api/members'
import { Refusal } from '../api/refusal'
import { report } from '../log'
import type { Store } from '../store'
import { openOrganisations } from './organisations'
import { openQuestions } from './questions'
import { combine, type Limits, under } from './rights'
import { letInBy, openUsage, type Place, type Used } from './usage'

/** What a request to a model is: a prompt, what follows from one (an agent's next step, a title, a summary), or a picture. */
export type Kind = 'prompt' | 'step' | 'aside' | 'summary' | 'picture'

/** An API whose use is counted. */
export interface CountedApi extends Pick<ModelProvider, 'id' | 'label'> {
  /** The caller has added the API, and pays for it. */
  isOwn?: boolean
}

/** A request that was let through, and counted. */
export interface Expense {
  /** Replaces the estimated tokens by the real number. */
  cost(tokens: number): void
  /** Takes the request off again, because it failed. */
  giveBack(): void
  /** Where the request was counted. Stored with tasks that can fail much later, so that they can be refunded. */
  place: Place
}

/** Steps of an agent that are free with each prompt. */
const STEPS = 12

/**
 * Short answers, such as titles, that are free with each prompt. A summary is long, and uses up all of them. Further ones count
 * as prompts, or are refused where a limit is set.
 */
const ASIDES = 4

/** Tokens that an answer counts as until it is complete, so that a limit also holds for a hundred requests at once. */
const ANSWER = 1000

/** The daily limit for all messages of a person, unless an administrator has set another one. */
const MESSAGES = 100_000

/** The column in which each kind is counted, and by how much. */
const COUNTED: Record<Kind, [keyof Used, number]> = {
  prompt: ['messages', 1],
  step: ['steps', 1],
  aside: ['asides', 1],
  summary: ['asides', ASIDES],
  picture: ['images', 1],
}

/** The refusal at each limit. */
const DONE = {
  all: 'Você chegou ao limite diário de mensagens ({n}). Ele recomeça em {horas} h.',
  messages: 'Você chegou ao limite diário de mensagens com {api} ({n}). Ele recomeça em {horas} h.',
  tokens: 'Você chegou ao limite diário de tokens com {api} ({n}). Ele recomeça em {horas} h.',
  images: 'Você chegou ao limite diário de imagens ({n}). Ele recomeça em {horas} h.',
  asides: 'Nomes e resumos acompanham as suas mensagens. Os próximos vêm com a próxima mensagem.',
}
const HOST_IS_DONE = 'O limite diário do anfitrião acabou. Ele recomeça em {horas} h.'
const SPONSOR_IS_DONE =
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
  const set = async (name: string, value: unknown) => {
    await store.execute('insert or replace into platform_settings values (?, ?)', [name, JSON.stringify(value)])
  }
  const standard = (role: Role) => setting<Switches>(`features/${role}`, {})
  /** Messages that anybody may send in a day, to all APIs together. */
  const dailyMessages = () => setting('dailyMessages', MESSAGES)

  /** What was set for one person alone. */
  const personal = async (uid: string): Promise<Limits> => {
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
      standard(role),
      orgId ? organisations.get(orgId) : undefined,
      orgId ? organisations.profiles(orgId) : undefined,
    ])
    return combine({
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
     * Counts one request to an API, or throws a refusal that names the limit and when it ends. `question` is about how many
     * tokens it sends. `about` is the person's last question to an agent: a step for a question that wasn't counted, or was
     * answered already, counts as a prompt.
     */
    async begin(
      person: Member,
      { id, label, isOwn }: CountedApi,
      kind: Kind,
      question = 0,
      about?: string,
    ): Promise<Expense> {
      const payer = payerOf(person)
      const { uid } = payer
      const sponsor = isOwn ? undefined : payer.sponsor
      // All accounts with the same sponsor share one limit. It is as high as the sponsor's own limit, which stays untouched.
      const purse = sponsor ? { ...sponsor, uid: letInBy(sponsor.uid) } : payer
      const api = kind === 'picture' ? 'image' : id
      const [own, lent, all, goesOn] = await Promise.all([
        rightsOf(person),
        sponsor && rightsOf(sponsor),
        dailyMessages(),
        kind !== 'step' || about === undefined || questions.has(uid, about),
      ])
      const { dailyMessages: messages, dailyTokens, dailyImages: images } = under(own.quota(api), lent?.quota(api))
      const most = { steps: STEPS, asides: ASIDES, all, messages, tokens: dailyTokens, images }
      const tokens = kind === 'picture' ? 0 : question + ANSWER
      let [counted, times] = COUNTED[goesOn ? kind : 'prompt']
      let taken = await usage.take(purse, api, { [counted]: times, tokens }, most)
      // Beyond the free ones, steps count as prompts. So do asides, but only if no limit is set: nobody has asked for them.
      const isLimited = messages || dailyTokens || all < MESSAGES
      if (taken === 'steps' || (taken === 'asides' && !isLimited)) {
        ;[counted, times] = COUNTED.prompt
        taken = await usage.take(purse, api, { [counted]: times, tokens }, most)
      }
      if (typeof taken === 'string') {
        const horas = Math.ceil(24 - (now() % 86_400_000) / 3_600_000)
        if (person.host) throw new Refusal(429, HOST_IS_DONE, { horas })
        if (sponsor) throw new Refusal(429, SPONSOR_IS_DONE, { horas })
        throw new Refusal(429, DONE[taken as keyof typeof DONE], { n: most[taken], api: label || id, horas })
      }
      const place = taken
      const begins = about !== undefined && (kind === 'prompt' || !goesOn)
      if (begins) await questions.add(uid, about)
      return {
        place,
        cost: spent => usage.correct(place, { tokens: spent - tokens }),
        giveBack() {
          usage.correct(place, { [counted]: -times, tokens: -tokens })
          if (begins) questions.remove(uid, about).catch(error => report('[service] Usage', error))
        },
      }
    },
    /** Counts a web search that a model has asked for. It costs money too, so it counts as a step. */
    async search(person: Member, api: CountedApi) {
      if (!(await rightsOf(person)).features.busca) {
        throw new Refusal(403, 'A busca na web está desligada para a sua conta.')
      }
      const expense = await this.begin(person, api, 'step')
      expense.cost(0)
    },
    /** To be called when an agent has answered a question: further steps for it then count as prompts. */
    answered: (person: Member, about: string) => questions.remove(payerOf(person).uid, about),
    /** Fields that are left out keep their value. */
    async setPersonal(uid: string, { grants, features }: Partial<Limits>) {
      const json = (value?: object) => (value ? JSON.stringify(value) : null)
      await store.execute(
        `insert into personal_rights values (?1, coalesce(?2, '{}'), coalesce(?3, '{}'))
          on conflict do update set grants = coalesce(?2, grants), features = coalesce(?3, features)`,
        [uid, json(grants), json(features)],
      )
    },
    /** What the platform gives each role. */
    async standards(): Promise<Partial<Record<Role, Switches>>> {
      return Object.fromEntries(await Promise.all(ROLES.map(async role => [role, await standard(role)])))
    },
    setStandard: (role: Role, features: Switches) => set(`features/${role}`, features),
    dailyMessages,
    setDailyMessages: (most: number) => set('dailyMessages', most),
    close: usage.written,
  }
}

export type Access = Awaited<ReturnType<typeof openAccess>>
