import { listProjects, queryKnowledge } from '../../common/knowledge'
import { callService } from '../account/call-service'
import { readLocal, writeLocal } from '../kernel/local-storage'
import { redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { contextBlock } from './prompt-text'

/** The knowledge bases that the person can choose from. */
export const bases = ownState('codeBases', () => ({ all: [] as { id: string; name: string }[] }))

const BASE_KEY = 'vx_code_base'
/** How long a prompt waits for the knowledge base, in ms. */
const TIMEOUT_MS = 20_000

/** The knowledge base that is searched for each prompt, in all projects on this device; undefined for none. */
export const codeBase = () => bases.all.find(({ id }) => id === readLocal(BASE_KEY))

export const chooseBase = (id: string) => writeLocal(BASE_KEY, id)

let basesLoaded: Promise<unknown> = Promise.resolve()

/** Loads the list of knowledge bases. If that fails, the list is empty, and no base is searched. */
export const loadBases = () => {
  const request = callService(listProjects, {}).catch(() => ({ projects: [] }))
  basesLoaded = request.then(({ projects }) => {
    bases.all = projects
    redraw()
  })
}

/** The chosen knowledge base's name, and what it says about a prompt: nothing if it doesn't answer in time. */
export const contextFor = async (query: string, signal?: AbortSignal): Promise<{ nome: string; context: string }> => {
  await basesLoaded
  const base = codeBase()
  // On the private channel, no prompt may reach the service.
  if (!base || state.codeUsandoLocal) return { nome: '', context: '' }
  const request = callService(
    queryKnowledge,
    { scope: 'project', projectId: base.id, query },
    { signal, timeout: TIMEOUT_MS },
  )
  const { texto } = await request.catch(() => ({ texto: '' }))
  return { nome: base.name, context: texto && contextBlock(base.name, texto) }
}
