import type { ConciergeSnapshot } from '../../common/concierge'
import { fixRequest } from '../chat/request'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { onlineServers } from '../mcp/servers/bridge'
import { skillsTodas } from '../skills/store'
import { listedThreads } from '../threads/cards'
import { folderById, folderDisplayName } from '../threads/folder'
import { isTold } from '../threads/kind'
import type { Thread } from '../threads/thread'
import { isBrief, isOwnName } from './consent'
import { withoutActions } from './markers'

/** Names are words too. */
const named = (text: string, longest?: number) => withoutActions(text).slice(0, longest)

const opened = (thread: Thread): ConciergeSnapshot['threadAberta'] => {
  const { search, tracker } = fixRequest(thread)
  const t = isTold(thread) ? named(thread.title, 70) : ''
  return { i: String(thread.id), t, m: !!thread.mcpAgentOn, b: search, k: tracker }
}

const shownThreads = () =>
  listedThreads()
    .filter(isTold)
    // On a new device they arrive in another order.
    .sort((one, other) => one.id - other.id)
    .slice(-60)

/** Whether somebody else or a model may have chosen one of the names that are in it: skills come from files too. */
export const hasNamesOfOthers = (thread: Thread | undefined) =>
  onlineServers().length > 0 ||
  skillsTodas().some(({ builtin }) => !builtin) ||
  shownThreads().some(one => !isOwnName(one)) ||
  // A model may have made a folder.
  state.folders.some(folder => !isBrief(folderDisplayName(folder), 4)) ||
  (!!thread && isTold(thread) && !isOwnName(thread))

/** Where the person is and what they have, as it stands now. Of a private thread that is open, its number is in it. */
export const snapshotContexto = (thread: Thread | undefined): ConciergeSnapshot => ({
  lingua: state.i18nLang as ConciergeSnapshot['lingua'],
  vista: thread ? 'thread' : 'principal',
  threadAberta: thread ? opened(thread) : null,
  threads: shownThreads().map(({ id, title, folder, tags }) => ({
    i: String(id),
    t: named(title, 70),
    p: named(folderDisplayName(folderById(folder)), 70),
    g: tags.slice(0, 6).map(tag => named(tag, 40)),
  })),
  pastas: state.folders.map(folder => ({ i: folder.id, n: named(folderDisplayName(folder), 70) })),
  skills: skillsTodas().map(({ id, nome, descricao, builtin, ativa }) => ({
    i: id,
    n: named(builtin ? t(nome) : nome, 40),
    d: named(builtin ? t(descricao) : descricao, 90),
    b: builtin,
    a: ativa,
  })),
  mcp: onlineServers().length
    ? onlineServers().map(({ nome, tools }) => ({
        n: named(nome, 30),
        f: tools.slice(0, 20).map(tool => named(tool.nome, 30)),
      }))
    : null,
})
