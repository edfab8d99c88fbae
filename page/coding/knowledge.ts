import { listProjects, queryKnowledge } from '../../common/knowledge'
import { ask } from '../account/ask'
import { keep, kept } from '../kernel/kept'
import { redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { contextBlock } from './prompt-text'

/** The knowledge bases that the agent can ask. */
export const bases = ownState('codeBases', () => ({ all: [] as { id: string; name: string }[] }))

const BASE = 'vx_code_base'
/** Milliseconds that a prompt waits for what the base knows. */
const PATIENCE = 20_000

/** The base that every prompt asks first, in all projects of this device. */
export const codeBase = () => bases.all.find(({ id }) => id === kept(BASE))

export const chooseBase = (id: string) => keep(BASE, id)

let listed: Promise<unknown> = Promise.resolve()

/** Without a list there is nothing to choose, and nothing is asked. */
export const loadBases = () => {
  const asked = ask(listProjects, {}).catch(() => ({ projects: [] }))
  listed = asked.then(({ projects }) => {
    bases.all = projects
    redraw()
  })
}

/** What the base of this name knows of a prompt, to stand before it. One that doesn't answer holds no prompt up. */
export const contextFor = async (query: string, signal?: AbortSignal): Promise<{ nome: string; context: string }> => {
  await listed
  const base = codeBase()
  // What stands on the private channel is told to no service.
  if (!base || state.codeUsandoLocal) return { nome: '', context: '' }
  const asked = ask(queryKnowledge, { scope: 'project', projectId: base.id, query }, { signal, timeout: PATIENCE })
  const { texto } = await asked.catch(() => ({ texto: '' }))
  return { nome: base.name, context: texto && contextBlock(base.name, texto) }
}
