import type { ConciergeSnapshot } from '../../common/concierge'
import { fixRequest } from '../chat/request'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { onlineServers } from '../mcp/servers/bridge'
import { skillsTodas } from '../skills/store'
import { isWhole, type Listed, listedThreads } from '../threads/cards'
import { folderById, folderDisplayName } from '../threads/folder'
import { needsKind } from '../threads/kind'
import type { Thread } from '../threads/thread'

/** Nothing of a Vault thread is told, nor of one whose person has yet to choose whether it is one. */
const isTold = (one: Listed) => (one.kind ? one.kind !== 'cofre' : isWhole(one) && !needsKind(one))

const opened = (thread: Thread): ConciergeSnapshot['threadAberta'] => {
  const { search, tracker } = fixRequest(thread)
  const t = isTold(thread) ? thread.title.slice(0, 70) : ''
  return { i: String(thread.id), t, m: !!thread.mcpAgentOn, b: search, k: tracker }
}

/** Where the person is and what they have, as it stands now. Of a private thread that is open, its number is in it. */
export const snapshotContexto = (thread: Thread | undefined): ConciergeSnapshot => ({
  vista: thread ? 'thread' : 'principal',
  threadAberta: thread ? opened(thread) : null,
  threads: listedThreads()
    .filter(isTold)
    // On a new device they arrive in another order.
    .sort((one, other) => one.id - other.id)
    .slice(-60)
    .map(({ id, title, folder, tags }) => ({
      i: String(id),
      t: title.slice(0, 70),
      p: folderDisplayName(folderById(folder)),
      g: tags.slice(0, 6),
    })),
  pastas: state.folders.map(folder => ({ i: folder.id, n: folderDisplayName(folder) })),
  skills: skillsTodas().map(({ id, nome, descricao, builtin, ativa }) => ({
    i: id,
    n: (builtin ? t(nome) : nome).slice(0, 40),
    d: (builtin ? t(descricao) : descricao).slice(0, 90),
    b: builtin,
    a: ativa,
  })),
  mcp: onlineServers().length
    ? onlineServers().map(({ nome, tools }) => ({
        n: nome.slice(0, 30),
        f: tools.slice(0, 20).map(tool => tool.nome.slice(0, 30)),
      }))
    : null,
})
