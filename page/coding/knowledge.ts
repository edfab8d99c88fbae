import { listProjects, queryKnowledge } from '../../common/knowledge'
import { ask } from '../account/ask'
import { keep, kept } from '../kernel/kept'
import { redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { contextBlock } from './prompt-text'

/** The knowledge bases that the person can choose from. */
export const bases = ownState('codeBases', () => ({ all: [] as { id: string; name: string }[] }))

const BASE = 'vx_code_base'
/** How long a prompt waits for the knowledge base, in ms. */
const PATIENCE = 20_000

/** The knowledge base that is searched for each prompt, in all projects on this device; undefined for none. */
export const codeBase = () => bases.all.find(({ id }) => id === kept(BASE))

export const chooseBase = (id: string) => keep(BASE, id)

let listed: Promise<unknown> = Promise.resolve()

/** Loads the list of knowledge bases. If that fails, the list is empty, and no base is searched. */
export const loadBases = () => {
  const asked = ask(listProjects, {}).catch(() => ({ projects: [] }))
  listed = asked.then(({ projects }) => {
    bases.all = projects
    redraw()
  })
}

/** The chosen knowledge base's name, and what it says about a prompt: nothing if it doesn't answer in time. */
export const contextFor = async (query: string, signal?: AbortSignal): Promise<{ nome: string; context: string }> => {
  await listed
  const base = codeBase()
  // On the private channel, no prompt may reach the service.
  if (!base || state.codeUsandoLocal) return { nome: '', context: '' }
  const asked = ask(queryKnowledge, { scope: 'project', projectId: base.id, query }, { signal, timeout: PATIENCE })
  const { texto } = await asked.catch(() => ({ texto: '' }))
  return { nome: base.name, context: texto && contextBlock(base.name, texto) }
}
