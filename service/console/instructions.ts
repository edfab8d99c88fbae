import { isBasedOn } from '../../common/concurrent-edits'
import {
  readInstructions,
  readProfile,
  saveInstructions,
  saveProfile,
  suggestInstructions,
} from '../../common/console/organisations'
import { NO_PROFILE } from '../access/organisations'
import { dayOf } from '../access/usage'
import { Refusal } from '../api/refusal'
import { type Backend, catchRefusal } from '../api/route'
import type { Models } from '../models/models'
import { addAdminRoute, isSuperadmin } from './admin'
import { draftInstructions } from './draft'

type Owner = `org:${string}` | 'platform'

/** The most drafts for an organisation in a day, since the platform pays for them. */
const MAX_DRAFTS_PER_DAY = 5

/** The instructions of the platform and of organisations, which go with every conversation. */
export const addInstructions = async (backend: Backend, models: Models) => {
  const { store, access } = backend
  await store.makeTables({
    instructions: 'owner text primary key, text text not null, active integer not null',
    instruction_drafts: 'owner text primary key, day integer not null, taken integer not null',
  })
  const ownerOf = (orgId: string | null): Owner => (orgId ? `org:${orgId}` : 'platform')
  const instructionsOf = async (orgId: string | null) => {
    const [row] = (await store.execute('select text, active from instructions where owner = ?', [ownerOf(orgId)])).rows
    return { texto: row?.text ?? '', ativo: !!row?.active }
  }
  /** The platform's instructions, for organisations without their own, and for people without an organisation. */
  const inherited = async () => {
    const { texto, ativo } = await instructionsOf(null)
    return ativo ? texto : ''
  }

  addAdminRoute(backend, readInstructions, {}, async (_, admin) => {
    const orgId = await admin.organisationId()
    const own = await instructionsOf(orgId)
    return { ...own, escopo: orgId ?? 'plataforma', herdado: orgId && !own.texto ? await inherited() : '' }
  })
  addAdminRoute(backend, saveInstructions, {}, async ({ from, texto, ativo }, admin) => {
    const orgId = await admin.organisationId()
    const now = await instructionsOf(orgId)
    if (!isBasedOn(from, now)) return { now }
    const text = texto.trim() && texto
    await store.execute('insert or replace into instructions values (?, ?, ?)', [ownerOf(orgId), text, +ativo])
    return { tamanho: text.length, ativo }
  })

  addAdminRoute(backend, readProfile, {}, async (_, admin) => {
    const orgId = await admin.organisationId()
    const found = orgId ? await access.organisations.get(orgId) : undefined
    return { nome: found?.name ?? '', perfil: found?.profile ?? NO_PROFILE }
  })
  addAdminRoute(backend, saveProfile, {}, async ({ orgId: _, from, ...profile }, admin) => {
    const { id, profile: now } = await admin.organisation()
    if (!isBasedOn(from, now)) return { now }
    await access.organisations.change(id, { profile })
    return {}
  })

  addAdminRoute(backend, suggestInstructions, {}, async (profile, admin) => {
    const args = [ownerOf(await admin.organisationId()), dayOf(Date.now())]
    return catchRefusal(async () => {
      const { rowsAffected } = await store.execute(
        `insert into instruction_drafts values (?1, ?2, 1) on conflict (owner) do update
          set taken = iif(day = ?2, taken + 1, 1), day = ?2 where day <> ?2 or taken < ${MAX_DRAFTS_PER_DAY}`,
        args,
      )
      if (!rowsAffected)
        throw new Refusal(429, 'Os {n} rascunhos de hoje já foram usados. Amanhã há mais.', { n: MAX_DRAFTS_PER_DAY })
      const draft = await draftInstructions(models, profile, isSuperadmin(admin)).catch(async error => {
        await store.execute('update instruction_drafts set taken = taken - 1 where owner = ? and day = ?', args)
        throw error
      })
      // An empty draft counts, since it has cost as much.
      if (!draft.rascunho) throw new Refusal(424, 'A IA não escreveu nada. Tente de novo em instantes.')
      return draft
    })
  })

  return {
    /** The instructions for conversations. An organisation's own text replaces the platform's, even while it is switched off. */
    async for(orgId: string | null) {
      const own = orgId ? await instructionsOf(orgId) : null
      if (!own?.texto) return inherited()
      return own.ativo ? own.texto : ''
    },
  }
}
