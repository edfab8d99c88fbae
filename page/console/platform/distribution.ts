import { readDistribution, saveDistribution } from '../../../common/console/platform'
import type { DistributedServer } from '../../../common/mcp/servers'
import { newQueue } from '../../../common/queue'
import { callService } from '../../account/call-service'
import { newSource, stateWithAnswers } from '../../account/source'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/toast'
import { mcpParseJsonConfig } from '../../mcp/servers/recipe'
import { sendChange } from '../company/change'
import { seesPlatform, viewedScope } from '../company/role'
import { fieldsOf, type ServerFields, serverOf, withChanges, withRecipe, withServer } from './distributed-servers'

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
  fields: ServerFields
  /** Fields whose explanation shows. */
  explained: Set<string>
  isSaving?: boolean
}

export const distributionState = () =>
  stateWithAnswers('distributing', () => ({
    /** The organisation that a SuperAdmin chose; empty for their own. */
    orgId: '',
    form: null as ServerForm | null,
    /** Who gets a recommended server after a click on it. */
    scope: 'global' as Scope,
  }))

export const distribution = newSource('distribution', () =>
  callService(readDistribution, viewedScope(distributionState().orgId)),
)

const EMPTY_FIELDS: ServerFields = { nome: '', descricao: '', url: '', command: '', args: '', env: '' }

export const mcpAdmEditar = (scope: Scope, server?: DistributedServer) => {
  distributionState().form = {
    scope,
    server,
    mode: server ? 'campos' : 'json',
    recipe: '',
    fields: server ? fieldsOf(server) : { ...EMPTY_FIELDS },
    explained: new Set(),
  }
  redraw(() => document.querySelector<HTMLElement>('.server-form :is(textarea, input)')?.focus())
}

export const mcpAdmCancelarEd = () => {
  distributionState().form = null
  redraw()
}

export const mcpAdmTrocarOrg = () => {
  const distributing = distributionState()
  distributing.form = null
  // Set before the response arrives: a server that is added meanwhile has to go to the organisation just chosen.
  distribution.value = { ...distribution.value!, orgId: distributing.orgId || null, org: [] }
  return distribution.load()
}

/** Runs changes one after the other, each on the latest list: an earlier click or another window may have changed it. */
const inQueue = newQueue()

/** Changes the list of distributed servers, and resolves to whether that worked. */
export const mcpAdmGravar = (scope: Scope, change: Change): Promise<boolean> => {
  const { orgId } = distribution.value!
  const target = scope === 'org' && orgId ? { orgId } : {}
  return inQueue(async () => {
    try {
      const { [scope]: current } = await callService(readDistribution, target)
      await sendChange(saveDistribution, { scope, ...target, servers: change(current) })
      // Loads what the tab shows by now, which may be another organisation's list.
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
    return server ? withChanges(list, server, next) : withServer(list, next)
  }
}

export const mcpAdmSalvar = async (form: ServerForm) => {
  let change: Change
  try {
    change = changeOf(form)
  } catch (error) {
    const { message } = error as Error
    return coopToast(form.mode === 'json' ? `MCP: ${message}` : message)
  }
  const distributing = distributionState()
  form.isSaving = true
  redraw()
  const isDone = await mcpAdmGravar(form.scope, change)
  form.isSaving = false
  if (isDone && distributing.form === form) distributing.form = null
  redraw()
}

/** Who gets recommended servers. From an organisation's admin, only its own people do. */
export const mcpAdmCatEscopoEfetivo = (): Scope => (seesPlatform() ? distributionState().scope : 'org')
