import type { ConciergeSnapshot } from '../../common/concierge'
import { fixRequest } from '../chat/request'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { onlineServers } from '../mcp/servers/bridge'
import { skillsTodas } from '../skills/store'
import { type Listed, listedThreads } from '../threads/cards'
import { type Folder, folderById, folderDisplayName } from '../threads/folder'
import { isTold } from '../threads/kind'
import type { Thread } from '../threads/thread'
import { withoutActions } from './markers'
import { wordsIn } from './said'
import type { Talk } from './talk'

const named = (text: string, longest: number) => withoutActions(text).slice(0, longest)

/*
 * The model reads all this unasked, so that nothing in it asks for anything: the names that the person gave, and of others the
 * words. Such a name itself it has to ask for.
 */
const told = (name: string, isOwn: boolean, talk: Talk) => named(isOwn || talk.readsNames ? name : wordsIn(name), 70)

export const toldTitle = ({ title, givenTitle }: Listed, talk: Talk) => told(title, title === givenTitle, talk)

const toldFolder = (folder: Folder | undefined, talk: Talk) =>
  told(folderDisplayName(folder), !folder?.afterOthers, talk)

const opened = (thread: Thread, talk: Talk): ConciergeSnapshot['threadAberta'] => {
  const { search, tracker } = fixRequest(thread)
  const t = isTold(thread) ? toldTitle(thread, talk) : ''
  return { i: String(thread.id), t, m: !!thread.mcpAgentOn, b: search, k: tracker }
}

/** Where the person is and what they have, as it stands now. Of a private thread that is open, its number is in it. */
export const snapshotContexto = (thread: Thread | undefined, talk: Talk): ConciergeSnapshot => ({
  lingua: state.i18nLang as ConciergeSnapshot['lingua'],
  vista: thread ? 'thread' : 'principal',
  threadAberta: thread ? opened(thread, talk) : null,
  threads: listedThreads()
    .filter(isTold)
    // On a new device they arrive in another order.
    .sort((one, other) => one.id - other.id)
    .slice(-60)
    .map(one => ({
      i: String(one.id),
      t: toldTitle(one, talk),
      p: toldFolder(folderById(one.folder), talk),
      g: one.tags.map(tag => told(tag, false, talk)).filter(Boolean),
    })),
  pastas: state.folders.map(folder => ({ i: folder.id, n: toldFolder(folder, talk) })),
  skills: skillsTodas().map(({ id, nome, descricao, builtin, ativa }) => ({
    i: id,
    n: named(builtin ? t(nome) : nome, 40),
    // Somebody else may have written the file that it came from.
    d: builtin ? named(t(descricao), 90) : wordsIn(descricao.slice(0, 90)),
    b: builtin,
    a: ativa,
  })),
  mcp: onlineServers().length
    ? onlineServers().map(({ nome, tools }) => ({
        n: named(nome, 30),
        f: tools.slice(0, 20).map(tool => tool.nome.replace(/[^\w-]+/g, '_').slice(0, 30)),
      }))
    : null,
})
