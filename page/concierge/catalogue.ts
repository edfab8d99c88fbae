import type { ActionId } from '../../common/concierge'
import { shownAddress } from '../../common/text'
import { clearPrompt, fillPrompt } from '../chat/prompt'
import { waitForReplyText } from '../chat/turn'
import { openAdminConsole } from '../console/company'
import { mayOpenConsole } from '../console/company/role'
import { openJoinCoopModal, openShareModal } from '../coop/room/dialog'
import { removeFolder } from '../home/folders'
import { setFilter } from '../home/grid-filter'
import type { IconName } from '../kernel/icon'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { openKnowledgeModal } from '../knowledge/dialog'
import { projectById } from '../knowledge/projects'
import { setAgent } from '../mcp/agent/switch'
import { mcpAgentDisponivel, NO_TOOLS } from '../mcp/agent/tools'
import { generateInsights } from '../naming/suggestions'
import { openSettingsModal, settingsTabs } from '../settings/dialog'
import { skillsAbrirModal } from '../skills/manager'
import { skillById, skillsAlternar, skillsCriarProgramatica } from '../skills/store'
import { setEstruturaMode } from '../structure/mode'
import { assignThreadToFolder, createFolder, tagThread } from '../threads/actions'
import { listedThreads } from '../threads/cards'
import { folderDisplayName } from '../threads/folder'
import { hasOtherReaders } from '../threads/kind'
import { loadThread } from '../threads/load'
import { setTracker } from '../threads/modes'
import { continueThread, openNewThread } from '../threads/open'
import type { Thread } from '../threads/thread'
import {
  ActionError,
  type ActionResult,
  acharThread,
  ensureKind,
  inThread,
  openThread,
  type RunAction,
  refuse,
} from './action'
import { existingSpelling, isByPerson, isNamedByPerson, withoutTag } from './own-words'
import { buscar, resumirThread, titleOf } from './reading-actions'
import { type Aim, concierge, type Talk } from './talk'
import { enviarPrompt, gerarImagem } from './thread-ai'
import { addressOf, analisarUrl, buscarImagem } from './web-actions'

/** An action of the concierge: what its card shows, and how it is carried out. The labels are Portuguese. */
interface Action {
  icone: IconName
  rotulo: string
  /** Whether the action sends something away, or keeps having an effect where the person doesn't see it. */
  hasUnseenEffect?(args: string[], aim: Aim, talk: Talk): boolean
  /** The arguments in one line. */
  sub?(args: string[]): string
  /** The complete arguments, if one line can't hold them. */
  whole?(args: string[], thread?: Thread): string
  run: RunAction
}

const firstArgument = ([text = '']: string[]) => text

/** Finds a folder by its id, or by its name: the model doesn't know the id of one that was just created. */
const acharPasta = (text = '') =>
  state.folders.find(({ id }) => id === text) ??
  state.folders.findLast(folder => folderDisplayName(folder).toLowerCase() === text.toLowerCase())

/** Finds a tab of the settings by its name, or by its label in Portuguese or the person's language. */
const settingsTab = (text = '') =>
  settingsTabs.rows.find(({ name, label }) =>
    [name, label, t(label)].some(one => one.localeCompare(text, undefined, { sensitivity: 'base' }) === 0),
  )

const skillName = ([id = '']: string[]) => {
  const skill = skillById(id)
  return skill ? (skill.builtin ? t(skill.nome) : skill.nome) : ''
}

/** Opens a dialog, and moves the concierge into its corner. */
const show = (open: () => unknown) => {
  concierge.floats = true
  void open()
  return undefined
}

/** What a skill does: all of its text, unless it is a built-in one, whose name says enough. */
const skillText = ([id = '']: string[]) => {
  const skill = skillById(id)
  return skill?.builtin
    ? skillName([id])
    : [skill?.nome, skill?.descricao, skill?.instrucoes].filter(Boolean).join('\n\n')
}

/** An address, and the knowledge base that will get what the page says: others may read that of a project. */
const addressAndBase = ([text = '', destino]: string[], thread?: Thread) => {
  const url = shownAddress(addressOf(text) ?? text)
  if (destino === 'chat') return url
  const project = destino === 'project' && `${t('Base do projeto')}: ${projectById(thread?.projectId)?.name ?? '?'}`
  return `${url}\n\n${project || t('Base desta thread')}`
}

const always = () => true

/** Whether a message in the thread also reaches people or tools, or the person never named that thread. */
const mayReachOthers = (_: string[], { thread, isFound }: Aim) => hasOtherReaders(thread) || !!isFound

/** Switches something on or off. Reports the new state, or that nothing had to change. */
const switchTo = (
  on: boolean,
  was: boolean,
  apply: (on: boolean) => unknown,
  changedText: string,
  unchangedText: string,
): ActionResult => {
  if (was === on) return { resultado: unchangedText }
  apply(on)
  return { resultado: changedText, undo: () => apply(was) }
}

const switchSkill =
  (on: boolean): RunAction =>
  ([id]) => {
    const skill = skillById(id)
    if (!skill) throw new ActionError()
    const nome = skillName([id])
    return switchTo(
      on,
      skill.ativa,
      on => skillsAlternar(id, on),
      on ? t('Skill "{nome}" ativada.', { nome }) : t('Skill "{nome}" desativada.', { nome }),
      on ? t('Skill "{nome}" já estava ativa.', { nome }) : t('Skill "{nome}" já estava desativada.', { nome }),
    )
  }

const switchAgent = (on: boolean) =>
  inThread(thread =>
    switchTo(
      on,
      !!thread.mcpAgentOn,
      on => setAgent(thread, on),
      !on ? t('Auto MCP desligado.') : mcpAgentDisponivel() ? t('Auto MCP ligado.') : t(NO_TOOLS),
      on ? t('Auto MCP já estava ligado nesta thread.') : t('Auto MCP já estava desligado nesta thread.'),
    ),
  )

const switchTracker = (on: boolean) =>
  inThread(thread =>
    switchTo(
      on,
      !!thread.tracker,
      on => setTracker(thread, on),
      on ? t('Tracker ligado.') : t('Tracker desligado.'),
      on ? t('O Tracker já estava ligado nesta thread.') : t('O Tracker já estava desligado nesta thread.'),
    ),
  )

/** Replaces a thread's tags. Undoing that keeps the tags that were added meanwhile. */
const changeTags = async (thread: Thread, tags: string[]): Promise<ActionResult> => {
  const before = thread.tags
  await tagThread(thread.id, tags)
  return { undo: () => tagThread(thread.id, before, tags) }
}

const adicionarTag: RunAction = async ([id, text]) => {
  const thread = await acharThread(id)
  if (!text) throw new ActionError()
  const existing = listedThreads().flatMap(({ tags }) => tags)
  const tag = existingSpelling(existing, text)
  return thread.tags.includes(tag) ? undefined : changeTags(thread, [...thread.tags, tag])
}

const removerTag: RunAction = async ([id, tag = '']) => {
  const thread = await acharThread(id)
  const others = withoutTag(thread.tags, tag)
  return others.length < thread.tags.length ? changeTags(thread, others) : refuse(t('Essa tag não está na thread.'))
}

const moverThread: RunAction = async ([id, target]) => {
  const thread = await loadThread(Number(id))
  const folder = acharPasta(target)
  if (!thread || !folder) return refuse(t('Não encontrei a thread ou o projeto.'))
  const before = thread.folder
  await assignThreadToFolder(thread.id, folder.id)
  return { undo: () => assignThreadToFolder(thread.id, before) }
}

/** All actions that the concierge has. Markers with other ids are never run. */
export const ACOES: Record<ActionId, Action> = {
  'nova-thread': {
    icone: 'plus',
    rotulo: 'Criar nova thread',
    run(_, { aim }) {
      aim.thread = openNewThread()
      aim.isFound = false
      ensureKind(aim.thread)
      return undefined
    },
  },
  'nova-coop': {
    icone: 'users-round',
    rotulo: 'Iniciar sessão Co-op nesta thread',
    run(args, context) {
      if (!context.aim.thread) refuse(t('Abra ou crie uma thread para iniciar o Co-op.'))
      return inThread(thread => {
        openThread(thread)
        return show(openShareModal)
      })(args, context)
    },
  },
  'entrar-coop': { icone: 'log-in', rotulo: 'Entrar em sala Co-op', run: () => show(openJoinCoopModal) },
  'abrir-base': {
    icone: 'brain',
    rotulo: 'Abrir base de conhecimento',
    run: inThread(thread => show(() => openKnowledgeModal(thread))),
  },
  'analisar-url': {
    icone: 'link',
    rotulo: 'Analisar URL e enviar para a base de conhecimento',
    // If the person wrote the address, they want the page to be read, but maybe not stored in a project's base: others use that.
    hasUnseenEffect: ([text = '', destination], _, { addresses }) =>
      !addresses.has(addressOf(text) ?? '') || destination === 'project',
    sub: firstArgument,
    whole: addressAndBase,
    run: analisarUrl,
  },
  'abrir-config': {
    icone: 'settings',
    rotulo: 'Abrir configurações',
    sub: ([tab]) => t(settingsTab(tab)?.label ?? ''),
    run: ([tab]) => show(() => openSettingsModal(settingsTab(tab)?.name)),
  },
  'abrir-admin': {
    icone: 'shield-check',
    rotulo: 'Abrir painel Admin',
    run() {
      if (!mayOpenConsole()) refuse(t('Sua conta não tem acesso ao Admin.'))
      void openAdminConsole()
      return undefined
    },
  },
  'ver-threads': {
    icone: 'layout-grid',
    rotulo: 'Ver todas as threads',
    run([names], { talk, aim }) {
      if (names) {
        talk.readsNames = talk.hasReadOthers = true
        return { resultado: 'Todos os títulos e tags estão agora na situação.' }
      }
      setFilter('active')
      aim.thread = undefined
      return undefined
    },
  },
  'abrir-thread': {
    icone: 'message-square',
    rotulo: 'Abrir thread',
    sub: ([id]) => titleOf(id),
    async run([id], { talk, aim, signal }) {
      const thread = await acharThread(id)
      signal.throwIfAborted()
      continueThread(thread.id)
      if (aim.thread !== thread) Object.assign(aim, { thread, isFound: !isNamedByPerson(thread.title, talk) })
      return undefined
    },
  },
  'modo-estrutura': {
    icone: 'list-tree',
    rotulo: 'Ativar Modo Estrutura',
    run: inThread(thread => {
      openThread(thread)
      const was = state.estruturaModeActive
      setEstruturaMode(true)
      return { undo: () => setEstruturaMode(was) }
    }),
  },
  'gerar-insights': {
    icone: 'wand-sparkles',
    rotulo: 'Gerar insights da conversa',
    run: inThread(thread => {
      if (state.answering) refuse(waitForReplyText())
      openThread(thread)
      void generateInsights(thread)
      return undefined
    }),
  },
  buscar: { icone: 'search', rotulo: 'Localizar item existente (busca)', sub: firstArgument, run: buscar },
  'criar-pasta': {
    icone: 'folder-plus',
    rotulo: 'Novo projeto',
    sub: firstArgument,
    run([nome], { talk, afterOthers }) {
      const folder = createFolder(nome)
      if (afterOthers && !isByPerson(nome, talk)) folder.afterOthers = true
      return { undo: () => removeFolder(folder) }
    },
  },
  'mover-thread': {
    icone: 'folder-input',
    rotulo: 'Mover thread para projeto',
    sub: ([id = '', target = '']) => `${titleOf(id) || id} → ${folderDisplayName(acharPasta(target)) || target}`,
    run: moverThread,
  },
  'adicionar-tag': {
    icone: 'tag',
    rotulo: 'Adicionar tag',
    sub: ([id = '', tag = '']) => `${titleOf(id) || id} +${tag}`,
    run: adicionarTag,
  },
  'remover-tag': {
    icone: 'tag',
    rotulo: 'Remover tag',
    sub: ([id = '', tag = '']) => `${titleOf(id) || id} −${tag}`,
    run: removerTag,
  },
  'usar-prompt': {
    icone: 'pen-line',
    rotulo: 'Usar este prompt no chat',
    // In a room, the others see the prompt while it is being written.
    hasUnseenEffect: (_, { thread }) => hasOtherReaders(thread),
    sub: firstArgument,
    run: inThread((thread, [texto]) => {
      openThread(thread)
      fillPrompt(texto, thread)
      return { undo: () => clearPrompt(thread, texto) }
    }),
  },
  'enviar-prompt': {
    icone: 'send',
    rotulo: 'Enviar prompt no chat e acompanhar',
    hasUnseenEffect: mayReachOthers,
    sub: firstArgument,
    run: enviarPrompt,
  },
  'gerar-imagem': {
    icone: 'image',
    rotulo: 'Gerar imagem no chat da thread',
    hasUnseenEffect: mayReachOthers,
    sub: firstArgument,
    run: gerarImagem,
  },
  'buscar-imagem': {
    icone: 'image',
    rotulo: 'Buscar imagens em bancos gratuitos (Pexels/Unsplash)',
    // Searching for the person's own words reveals nothing that they didn't want searched.
    hasUnseenEffect: ([termo = ''], _, talk) => !isByPerson(termo, talk),
    sub: firstArgument,
    run: buscarImagem,
  },
  'abrir-skills': {
    icone: 'wand-sparkles',
    rotulo: 'Abrir menu de Skills',
    run: () => show(skillsAbrirModal),
  },
  'ativar-skill': {
    icone: 'toggle-right',
    rotulo: 'Ativar skill',
    // A built-in skill does what its description says, and can be turned off again.
    hasUnseenEffect: ([id = '']) => !skillById(id)?.builtin,
    sub: skillName,
    whole: skillText,
    run: switchSkill(true),
  },
  'desativar-skill': {
    icone: 'toggle-left',
    rotulo: 'Desativar skill',
    sub: skillName,
    run: switchSkill(false),
  },
  'criar-skill': {
    icone: 'plus',
    rotulo: 'Criar skill personalizada',
    hasUnseenEffect: always,
    sub: firstArgument,
    whole: ([nome, descricao, ...instrucoes]) => [nome, descricao, instrucoes.join('::')].filter(Boolean).join('\n\n'),
    run([nome, descricao = '', ...instrucoes]) {
      const skill = skillsCriarProgramatica(nome, descricao, 'ambos', instrucoes.join('::'))
      if (!skill) throw new ActionError()
      return { resultado: `${t('Skill criada e ativa')}: "${skill.nome}".` }
    },
  },
  'resumir-thread': {
    icone: 'book-open-text',
    rotulo: 'Ler conteúdo de outra thread',
    sub: ([id]) => titleOf(id),
    run: resumirThread,
  },
  'ligar-mcp-agent': {
    icone: 'bot',
    rotulo: 'Ativar Auto MCP na thread',
    hasUnseenEffect: always,
    run: switchAgent(true),
  },
  'desligar-mcp-agent': {
    icone: 'bot',
    rotulo: 'Desativar Auto MCP na thread',
    run: switchAgent(false),
  },
  'ligar-tracker': { icone: 'network', rotulo: 'Ligar Tracker na thread', run: switchTracker(true) },
  'desligar-tracker': {
    icone: 'network',
    rotulo: 'Desligar Tracker na thread',
    run: switchTracker(false),
  },
}

export const isAction = (id: string): id is ActionId => Object.hasOwn(ACOES, id)
