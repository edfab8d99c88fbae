import type { ConciergeSnapshot } from '../../common/concierge'
import { requestFor } from '../chat/request'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { onlineServers } from '../mcp/servers/bridge'
import { skillsTodas } from '../skills/store'
import { type ListedThread, listedThreads } from '../threads/cards'
import { type Folder, folderById, folderDisplayName } from '../threads/folder'
import { mayConciergeKnow } from '../threads/kind'
import type { Thread } from '../threads/thread'
import { withoutActions } from './markers'
import { sortedWords } from './own-words'
import type { Talk } from './talk'

const safeText = (text: string, longest: number) => withoutActions(text).slice(0, longest)

/**
 * A name for the model, which gets all names unasked. One that others chose could contain instructions, so it is reduced to its
 * sorted words, unless the model has asked for the names in full.
 */
const nameForModel = (name: string, isOwn: boolean, talk: Talk) =>
  safeText(isOwn || talk.readsNames ? name : sortedWords(name), 70)

export const titleForModel = ({ title, givenTitle }: ListedThread, talk: Talk) =>
  nameForModel(title, title === givenTitle, talk)

const folderForModel = (folder: Folder | undefined, talk: Talk) =>
  nameForModel(folderDisplayName(folder), !folder?.afterOthers, talk)

const openedThread = (thread: Thread, talk: Talk): ConciergeSnapshot['threadAberta'] => {
  const { search, tracker } = requestFor(thread)
  const t = mayConciergeKnow(thread) ? titleForModel(thread, talk) : ''
  return { i: String(thread.id), t, m: !!thread.mcpAgentOn, b: search, k: tracker }
}

/** What the model knows of the page: what is open, and what the person has. An open Vault thread is in it without its title. */
export const snapshotContexto = (thread: Thread | undefined, talk: Talk): ConciergeSnapshot => ({
  lingua: state.i18nLang as ConciergeSnapshot['lingua'],
  vista: thread ? 'thread' : 'principal',
  threadAberta: thread ? openedThread(thread, talk) : null,
  threads: listedThreads()
    .filter(mayConciergeKnow)
    // By id, since a new device gets the threads in another order.
    .sort((one, other) => one.id - other.id)
    .slice(-60)
    .map(one => ({
      i: String(one.id),
      t: titleForModel(one, talk),
      p: folderForModel(folderById(one.folder), talk),
      g: one.tags.map(tag => nameForModel(tag, false, talk)).filter(Boolean),
    })),
  pastas: state.folders.map(folder => ({ i: folder.id, n: folderForModel(folder, talk) })),
  skills: skillsTodas().map(({ id, nome, descricao, builtin, ativa }) => ({
    i: id,
    n: safeText(builtin ? t(nome) : nome, 40),
    // The skill may come from a file that somebody else wrote.
    d: builtin ? safeText(t(descricao), 90) : sortedWords(descricao.slice(0, 90)),
    b: builtin,
    a: ativa,
  })),
  mcp: onlineServers().length
    ? onlineServers().map(({ nome, tools }) => ({
        n: safeText(nome, 30),
        f: tools.slice(0, 20).map(tool => tool.nome.replace(/[^\w-]+/g, '_').slice(0, 30)),
      }))
    : null,
})
