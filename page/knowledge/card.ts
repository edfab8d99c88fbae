import '../chat/card.css'
import './card.css'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { type KnowledgeDocument, readAnalysis, type UploadResult } from '../../common/knowledge'
import { callService } from '../account/call-service'
import { processAIContent } from '../content/content'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { longText } from '../kernel/long-text'
import { html, markupOf, nothing, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { ownState, state } from '../kernel/state'
import { skillsAtivasNomes } from '../skills/prompt'
import { skillsSelo } from '../skills/used-skills'
import { loadAllThreads } from '../threads/load'
import { type ChatMessage, newAnswer, translatableContent } from '../threads/message'
import { saveThread } from '../threads/store'
import type { Thread } from '../threads/thread'
import { type Base, isKnowledgeLocal, knowledgeId, knownBase, loadBase, ownBase } from './bases'
import { type KnowledgeMap, mapOf } from './map'
import { kbActiveProjectId } from './projects'

/** The result of an analysis, as its message stores it. Older ones have no key. */
export interface AnalysisCard extends Omit<UploadResult, 'key' | 'fim' | 'md' | 'visao'> {
  name: string
  key?: string
  /** The address, if it was a web page. */
  url?: string
  /** The thread's title and `knowledgeId`, if it was an imported conversation. */
  conversation?: string
  from?: number
  /** The project whose base has the knowledge, with the name that it had then. */
  projectId?: string
  project?: string
  /** Names of the skills that were on. */
  skills?: string[]
  map?: KnowledgeMap
}

declare module '../threads/message' {
  interface ChatMessage {
    analysis?: AnalysisCard
  }
}

/** The texts of imported conversations that are open in their cards, by document key. */
const moduleState = ownState('analysisCards', () => ({ transcripts: new Map() as Map<string, string> }))

/** What was learnt, in one sentence. */
const statsOf = (card: AnalysisCard) => {
  const { name, url, scope, project: proj, nodes: n, edges: m } = card
  const text =
    scope === 'chat'
      ? 'analisada para o chat (sem guardar na base).'
      : url
        ? scope === 'thread'
          ? 'entrou na base desta thread: {n} conceitos, {m} relações.'
          : 'entrou na base do projeto: {n} conceitos, {m} relações.'
        : scope === 'thread'
          ? '"{name}" entrou na base desta thread: {n} conceitos, {m} relações.'
          : proj
            ? '"{name}" entrou na base do projeto "{proj}": {n} conceitos, {m} relações.'
            : '"{name}" entrou na base do projeto: {n} conceitos, {m} relações.'
  return t(text, { name, proj, n, m }) + partialAnalysisText(card)
}

/** Says how much of a text was analysed, if that isn't all of it, and whether the file has even more. */
export const partialAnalysisText = ({
  charsAnalyzed: a,
  charsTotal: b,
  missing,
}: Pick<UploadResult, 'charsAnalyzed' | 'charsTotal' | 'missing'>) =>
  (a < b ? t(' Texto parcial: {a}/{b} caracteres.', { a, b }) : '') + (missing ? ` ${t(missing)}` : '')

const TYPES: Record<string, string> = {
  processo: 'Processo',
  produto: 'Produto',
  tech: 'Tecnologia',
  pessoa: 'Pessoa',
}

const mapView = ({ groups, most, relations, moreRelations }: KnowledgeMap) => html`<div class="kb-map">
  <h4 class="row fine chat-card-part">${icon('network')}<span>Mapa do conhecimento extraído</span></h4>
  <dl>
    ${groups.map(
      ({ type, concepts, more }) => html`<dt class="fine">${t(TYPES[type] ?? 'Conceito')}</dt>
        <dd>
          ${concepts.map(({ label, summary }) => html`<span class="chip" title=${summary}><span class="cut">${label}</span></span>`)}
          ${more ? html`<span class="chip">+${more}</span>` : nothing}
        </dd>`,
    )}
  </dl>
  ${
    most.length
      ? html`<h4 class="row fine chat-card-part">${icon('chart-column')}<span>Conceitos mais conectados</span></h4>
        <div class="kb-most">
          ${most.map(
            ({ label, degree }) => html`<span class="cut">${label}</span>
              <i style="--part: ${Math.round((100 * degree) / most[0].degree)}%"></i><b>${degree}</b>`,
          )}
        </div>`
      : nothing
  }
  ${
    relations.length
      ? html`<ul class="kb-links">
          ${relations.map(([source, relation, target]) => html`<li>${source} <em>${relation}</em> ${target}</li>`)}
          ${moreRelations ? html`<li><em>… +${moreRelations} ${t('relações na base')}</em></li>` : nothing}
        </ul>`
      : nothing
  }
</div>`

/** The title of a card: the document's name, and what was learnt from it. */
const titleOf = (card: AnalysisCard) => {
  const { conversation, nodes: n, edges: m } = card
  const title = conversation
    ? t('Conversa da thread "{titulo}" analisada e adicionada à base desta thread: {n} conceitos, {m} relações.', {
        n,
        m,
      }) + partialAnalysisText(card)
    : t('Análise de {file} — {stats}', { stats: statsOf(card) })
  const [before, after] = title.split(/\{(?:titulo|file)\}/)
  return html`${before}<strong>${conversation || card.name}</strong>${after}`
}

/** The text of an imported conversation. It is long and few want to see it, so it is loaded when it is opened. */
const transcript = (thread: Thread, docKey: string) => {
  const { transcripts } = moduleState
  const show = (text: string) => {
    transcripts.set(docKey, text)
    redraw()
  }
  const onToggle = ({ currentTarget }: Event) => {
    if (!(currentTarget as HTMLDetailsElement).open) return transcripts.delete(docKey)
    if (transcripts.has(docKey)) return
    show(t('Carregando...'))
    return callService(readAnalysis, { scope: 'thread', threadId: knowledgeId(thread), docKey }).then(
      ({ md }) => show(md),
      (error: Error) => show(t('Erro: ') + error.message),
    )
  }
  return html`<details class="kb-transcript" @toggle=${onToggle}>
    <summary>${icon('chevron-right', 'turns')}Ver conversa completa (.md)</summary>
    <pre tabindex="0">${longText(transcripts.get(docKey))}</pre>
  </details>`
}

const cardView = (card: AnalysisCard, isGone = false, more: unknown = nothing) =>
  html`<section class="chat-card kb-chat-block">
    <header>
      ${icon(card.url ? 'link' : 'brain')}
      <span class="kb-chat-title">${titleOf(card)}${card.url ? html`<br /><small>${card.url}</small>` : nothing}</span>
      ${isGone ? html`<span class="chip kb-gone">Removido da base</span>` : nothing}
    </header>
    <div class="chat-card-body">
      ${skillsSelo(card.skills)} ${card.resumo ? html`<div class="kb-chat-resumo prose">${unsafeHTML(processAIContent(card.resumo))}</div>` : nothing}
      ${card.map ? mapView(card.map) : nothing} ${more}
    </div>
  </section>`

export const analysisCardView = ({ analysis, isAnalysis }: ChatMessage, _at: number, thread: Thread) =>
  cardView(analysis!, !isAnalysis, isAnalysis && analysis!.conversation ? transcript(thread, analysis!.key!) : nothing)

/** Whether a thread's answers use a base: its project's, or its own unless others read the answers. */
export const isBaseUsed = (thread: Thread, base: Base) =>
  base.scope === 'project' ? base.projectId === kbActiveProjectId(thread) : !services.coop?.isReadByOthers(thread)

/**
 * The name of a card's document, if a base that the thread's answers use has it. Models then get only this name, since the base
 * adds what fits the question. Otherwise, as in a copied thread, they get the whole card.
 */
export const nameInBase = (thread: Thread, { analysis: card }: ChatMessage) => {
  if (!card?.key || card.scope === 'chat' || isKnowledgeLocal(thread)) return undefined
  const base = card.scope === 'project' ? { scope: card.scope, projectId: card.projectId! } : ownBase(thread)
  return isBaseUsed(thread, base) && knownBase(base).keys?.has(card.key) ? card.name : undefined
}

/** The analysis of a web page as others in a room get it, with the program's own words in each reader's language. */
export const analysisForRoom = ({ name, url, resumo, charsTotal: b, charsAnalyzed: a }: AnalysisCard) => {
  const stats = { text: 'analisada para o chat (sem guardar na base).' }
  return translatableContent(
    { text: 'Análise de {file} — {stats}', values: { file: `**${name}**`, stats } },
    ...(a < b ? [{ text: ' Texto parcial: {a}/{b} caracteres.', values: { a, b } }] : []),
    `\n\n${url}\n\n${resumo}`,
  )
}

/** Hides the cards of removed documents from models. People can still read them. */
export const hideCards = (thread: Thread, isGone: (card: AnalysisCard) => boolean) => {
  const cards = thread.messages.filter(({ isAnalysis, analysis }) => isAnalysis && analysis && isGone(analysis))
  for (const card of cards) delete card.isAnalysis
  if (cards.length) void saveThread(thread)
}

/** After the person has removed a document from a base, or all of them, hides the cards of these from models. */
export const hideRemovedCards = async (base: Base, document?: KnowledgeDocument) => {
  await loadAllThreads()
  // Two versions of a document may have the same name.
  const isOfDocument = ({ key, name }: AnalysisCard) =>
    !document || (key ? key === document.key : name === document.name)
  for (const thread of state.threads) {
    if (base.scope !== 'project' && knowledgeId(thread) !== base.threadId) continue
    hideCards(
      thread,
      card =>
        card.scope === base.scope &&
        (base.scope !== 'project' || card.projectId === base.projectId) &&
        isOfDocument(card),
    )
  }
}

/** Loads the bases of the projects that a thread uses or has cards of, and hides the cards of removed documents from models. */
export const reviewCards = async (thread: Thread) => {
  const cards = thread.messages.flatMap(({ isAnalysis, analysis }) => (isAnalysis && analysis?.key ? analysis : []))
  for (const projectId of new Set([thread.projectId, ...cards.map(card => card.projectId)])) {
    if (!projectId) continue
    const base = { scope: 'project', projectId } as const
    if (!(await loadBase(base))) continue
    const { keys } = knownBase(base)
    hideCards(thread, card => card.projectId === projectId && cards.includes(card) && !keys!.has(card.key!))
  }
}

/** The message with the result of an analysis. Models, exports and older versions of the page read its markup. */
export const analysisMessage = (
  { fim: _, md: __, visao, ...found }: UploadResult,
  about: Pick<AnalysisCard, 'name' | 'url' | 'conversation' | 'from' | 'projectId' | 'project'>,
) => {
  const analysis = { ...about, ...found, skills: skillsAtivasNomes('analise'), map: mapOf(visao) }
  const content = markupOf(cardView(analysis))
  return newAnswer({ isHtml: true, isAnalysis: true, content, analysis })
}
