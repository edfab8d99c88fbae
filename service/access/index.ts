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

/** What a request to a model is: a prompt, what a prompt brings along (an agent's next step, a title, a summary), or a picture. */
export type Kind = 'prompt' | 'step' | 'aside' | 'summary' | 'picture'

/** An API whose use is counted. */
export interface CountedApi extends Pick<ModelProvider, 'id' | 'label'> {
  /** Whoever asks it has added it, and pays for it. */
  isOwn?: boolean
}

/** A request that was let through, and counted. */
export interface Expense {
  /** It took so many tokens. */
  cost(tokens: number): void
  /** Nothing came of it: the person has it back. */
  giveBack(): void
  /** Where it was counted, for whoever gives it back much later. */
  place: Place
}

/** So many steps of an agent come along with a prompt and count as none. */
const STEPS = 12

/**
 * The same of short answers, such as a title or a sentence about the reply. A summary is long, and takes the place of them all.
 * Further ones wait for the next prompt.
 */
const ASIDES = 4

/** Tokens that an answer counts for until it is there, so that a limit holds for those who ask a hundred times at once. */
const ANSWER = 1000

/** As long as nobody has set a limit. */
const MESSAGES = 100_000

/** As what each kind is counted, and how often. */
const COUNTED: Record<Kind, [keyof Used, number]> = {
  prompt: ['messages', 1],
  step: ['steps', 1],
  aside: ['asides', 1],
  summary: ['asides', ASIDES],
  picture: ['images', 1],
}

/** What somebody hears at each limit. */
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
     * Lets one request to an API through and counts it, in one go; refuses at a limit, with its name and when it ends.
     * `question` is about how many tokens it sends, and `about` what the person asked last of an agent: a step that goes on
     * from nothing that was counted counts itself.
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
      // All whom somebody let in have as much together as that person, who keeps their own.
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
      // What nobody asked for goes on at once only where it takes nothing from a limit that somebody has set.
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
    /** A search that a model thought of costs money too, and so is a step like its others. */
    async search(person: Member, api: CountedApi) {
      if (!(await rightsOf(person)).features.busca) {
        throw new Refusal(403, 'A busca na web está desligada para a sua conta.')
      }
      const expense = await this.begin(person, api, 'step')
      expense.cost(0)
    },
    /** An agent has nothing more to do for what it was asked: whatever comes after its answer counts itself. */
    answered: (person: Member, about: string) => questions.remove(payerOf(person).uid, about),
    /** What is left out stays. */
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
