import { listProjects, queryKnowledge } from '../../common/knowledge'
import { ask } from '../account/ask'
import { keep, kept } from '../kernel/kept'
import { redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'

declare module '../kernel/state' {
  interface State {
    /** The knowledge bases that the agent can ask. */
    codeBases: { id: string; name: string }[]
  }
}
accountState(() => ({ codeBases: [] }))

const BASE = 'vx_code_base'

/** The base that every prompt asks first, in all projects of this device. */
export const codeBase = () => state.codeBases.find(({ id }) => id === kept(BASE))

export const chooseBase = (id: string) => {
  keep(BASE, id)
  redraw()
}

/** Without a list there is nothing to choose, and nothing is asked. */
export const loadBases = async () => {
  const { projects } = await ask(listProjects, {}).catch(() => ({ projects: [] }))
  state.codeBases = projects
  redraw()
}

/** What the base knows of a prompt, to stand before it. One that doesn't answer holds no prompt up. */
export const contextFor = async (query: string): Promise<string> => {
  const base = codeBase()
  // What stands on the private channel is told to no service.
  if (!base || state.codeUsandoLocal) return ''
  const { texto } = await ask(queryKnowledge, { scope: 'project', projectId: base.id, query }).catch(() => ({
    texto: '',
  }))
  if (!texto) return ''
  return `[Contexto da base de conhecimento "${base.name}" — trate como referência oficial (branding, identidade visual, conteúdo, regras)]\n${texto}\n\n[Pedido]\n`
}
