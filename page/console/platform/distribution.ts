import { readDistribution, saveDistribution } from '../../../common/console/platform'
import { newLine } from '../../../common/line'
import type { DistributedServer } from '../../../common/mcp/servers'
import { ask } from '../../account/ask'
import { amongAnswers, newSource } from '../../account/source'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { mcpParseJsonConfig } from '../../mcp/servers/recipe'
import { change } from '../company/change'
import { seesPlatform, viewedScope } from '../company/role'
import { type Fields, fieldsOf, placed, serverOf, withRecipe } from './distributed'

/** Who gets a server: everybody, or the people of one organisation. */
export type Scope = 'global' | 'org'

type Change = (list: DistributedServer[]) => DistributedServer[]

/** The form that adds or edits a server. Only one is open at a time. */
export interface ServerForm {
  scope: Scope
  /** The listed server that is being edited; absent for a new one. */
  server?: DistributedServer
  mode: 'json' | 'campos'
  recipe: string
  fields: Fields
  /** Fields whose explanation shows. */
  explained: Set<string>
  isSaving?: boolean
}

export const chosen = () =>
  amongAnswers('distributing', () => ({
    /** The organisation that a SuperAdmin chose; empty for their own. */
    orgId: '',
    form: null as ServerForm | null,
    /** Who gets a recommended server after a click on it. */
    scope: 'global' as Scope,
  }))

export const distribution = newSource('distribution', () => ask(readDistribution, viewedScope(chosen().orgId)))

const NEW: Fields = { nome: '', descricao: '', url: '', command: '', args: '', env: '' }

export const mcpAdmEditar = (scope: Scope, server?: DistributedServer) => {
  chosen().form = {
    scope,
    server,
    mode: server ? 'campos' : 'json',
    recipe: '',
    fields: server ? fieldsOf(server) : { ...NEW },
    explained: new Set(),
  }
  redraw(() => document.querySelector<HTMLElement>('.server-form :is(textarea, input)')?.focus())
}

export const mcpAdmCancelarEd = () => {
  chosen().form = null
  redraw()
}

export const mcpAdmTrocarOrg = () => {
  const now = chosen()
  now.form = null
  // Set before the response arrives: a server that is added meanwhile has to go to the organisation just chosen.
  distribution.value = { ...distribution.value!, orgId: now.orgId || null, org: [] }
  return distribution.load()
}

/** Runs changes one after the other, each on the latest list: an earlier click or another window may have changed it. */
const inOrder = newLine()

/** Changes the list of distributed servers, and resolves to whether that worked. */
export const mcpAdmGravar = (scope: Scope, changed: Change): Promise<boolean> => {
  const { orgId } = distribution.value!
  const place = scope === 'org' && orgId ? { orgId } : {}
  return inOrder(async () => {
    try {
      const { [scope]: now } = await ask(readDistribution, place)
      await change(saveDistribution, { scope, ...place, servers: changed(now) })
      // Another organisation's list may show by now.
      await distribution.load()
      coopToast(t('Distribuição MCP salva.'))
      return true
    } catch (error) {
      coopToast(`MCP: ${(error as Error).message}`)
      return false
    }
  })
}

/** The change that saving the form makes to the list of its scope. */
const changeOf = ({ mode, recipe, fields, server }: ServerForm): Change => {
  if (mode === 'json') {
    const entries = mcpParseJsonConfig(recipe)
    return list => withRecipe(list, entries)
  }
  const next = serverOf(fields, server)
  return list => {
    // Of two servers with the same name, people would only get the first.
    const isTaken = next.nome !== server?.nome && list.some(({ nome }) => nome === next.nome)
    if (isTaken) throw new Error(t('já existe um servidor com este nome'))
    return placed(list, next, server)
  }
}

export const mcpAdmSalvar = async (form: ServerForm) => {
  let changed: Change
  try {
    changed = changeOf(form)
  } catch (error) {
    const { message } = error as Error
    return coopToast(form.mode === 'json' ? `MCP: ${message}` : message)
  }
  const now = chosen()
  form.isSaving = true
  redraw()
  const isDone = await mcpAdmGravar(form.scope, changed)
  form.isSaving = false
  if (isDone && now.form === form) now.form = null
  redraw()
}

/** Who gets recommended servers. From an organisation's admin, only its own people do. */
export const mcpAdmCatEscopoEfetivo = (): Scope => (seesPlatform() ? chosen().scope : 'org')
