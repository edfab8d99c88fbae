import * as v from 'valibot'
import { ModelMessage } from './chat'
import { route } from './route'

/**
 * All that the concierge can do in the program. Its model learns the actions from this list, and triggers one by a marker in its
 * answer, `[[ACAO:id::argument]]`. The page has a function for each.
 */
export const ACTIONS = [
  { id: 'nova-thread', args: [], does: 'cria uma thread Sincronizada e a abre' },
  { id: 'abrir-thread', args: ['id da thread'], does: 'abre uma thread' },
  {
    id: 'ver-threads',
    args: ['"nomes" (opcional)'],
    does: 'sai da thread aberta e mostra todas as threads; com "nomes", só faz a situação trazer os títulos e as tags de todas',
  },
  {
    id: 'buscar',
    args: ['texto'],
    does: 'busca nos títulos, tags e conversas, mostra o resultado à pessoa e devolve os ids do que achou; sai da thread aberta',
  },
  {
    id: 'resumir-thread',
    args: ['id da thread', 'assunto (opcional)'],
    does: 'devolve o que foi dito em uma thread; com um assunto, as mensagens que falam dele',
  },
  { id: 'criar-pasta', args: ['nome'], does: 'cria uma pasta (projeto)' },
  {
    id: 'mover-thread',
    args: ['id da thread', 'id da pasta'],
    does: 'põe uma thread em uma pasta; uma pasta criada nesta mesma resposta vale pelo nome',
  },
  { id: 'adicionar-tag', args: ['id da thread', 'tag'], does: 'põe uma tag em uma thread' },
  { id: 'remover-tag', args: ['id da thread', 'tag'], does: 'tira uma tag de uma thread' },
  {
    id: 'enviar-prompt',
    args: ['texto'],
    does: 'envia um prompt à IA da thread aberta, espera e devolve a resposta dela',
  },
  {
    id: 'usar-prompt',
    args: ['texto'],
    does: 'escreve um texto no campo de prompt da thread aberta, sem enviar: a pessoa revisa e envia',
  },
  { id: 'gerar-imagem', args: ['descrição'], does: 'gera uma imagem na thread aberta' },
  {
    id: 'buscar-imagem',
    args: ['termo'],
    does: 'mostra imagens que já existem em bancos gratuitos; termos em inglês acham mais',
  },
  {
    id: 'analisar-url',
    args: ['endereço', 'destino: thread, project ou chat'],
    does: 'lê uma página da web, resume-a na thread aberta e guarda o que aprendeu na base da thread (thread), na do projeto ligado a ela (project) ou em nenhuma (chat)',
  },
  { id: 'gerar-insights', args: [], does: 'sugere, na thread aberta, caminhos para continuar a conversa' },
  { id: 'modo-estrutura', args: [], does: 'liga o Modo Estrutura: primeiro um plano, depois a resposta' },
  { id: 'ligar-tracker', args: [], does: 'liga o Tracker na thread aberta: a IA mostra como raciocina' },
  { id: 'desligar-tracker', args: [], does: 'desliga o Tracker na thread aberta' },
  {
    id: 'ligar-mcp-agent',
    args: [],
    does: 'liga o Auto MCP na thread aberta: a IA dela usa ferramentas, e a pessoa aprova cada chamada',
  },
  { id: 'desligar-mcp-agent', args: [], does: 'desliga o Auto MCP na thread aberta' },
  { id: 'abrir-skills', args: [], does: 'abre o menu de skills' },
  { id: 'ativar-skill', args: ['id da skill'], does: 'ativa uma skill' },
  { id: 'desativar-skill', args: ['id da skill'], does: 'desativa uma skill' },
  {
    id: 'criar-skill',
    args: ['nome', 'descrição curta', 'instruções'],
    does: 'cria uma skill: uma instrução permanente para a IA de todas as threads',
  },
  { id: 'nova-coop', args: [], does: 'abre a janela que convida pessoas para a thread aberta (CO-OP)' },
  { id: 'entrar-coop', args: [], does: 'abre a janela para entrar na sala CO-OP de outra pessoa' },
  { id: 'abrir-base', args: [], does: 'abre a base de conhecimento da thread aberta' },
  {
    id: 'abrir-config',
    args: ['aba (opcional)'],
    does: 'abre as configurações; abas: ia, local (servidor local), perfil (respostas), mcp, integracoes, devices (dispositivos), storage (armazenamento), conhecimento, aparencia',
  },
  { id: 'abrir-admin', args: [], does: 'abre o painel de administração, para quem administra' },
] as const satisfies { id: string; args: string[]; does: string }[]

export type ActionId = (typeof ACTIONS)[number]['id']

/** A message of the person, with pasted pictures, or an answer of the concierge, with its markers. */
const Entry = v.object({ role: v.picklist(['user', 'assistant']), content: ModelMessage.entries.content })
export type ConciergeEntry = v.InferOutput<typeof Entry>

/** Keeps the `most` newest pictures of a conversation, and puts a short note in the place of the others. */
export const limitPictures = (entries: ConciergeEntry[], most: number): ConciergeEntry[] => {
  const partsOf = ({ content }: ConciergeEntry) => (typeof content === 'string' ? [] : content)
  let excess = entries.flatMap(partsOf).filter(({ type }) => type === 'image_url').length - most
  const replaceExcess = (part: ReturnType<typeof partsOf>[number]) =>
    part.type === 'image_url' && excess-- > 0
      ? { type: 'text' as const, text: '[Uma imagem que você não recebe]' }
      : part
  return excess <= 0
    ? entries
    : entries.map(entry =>
        typeof entry.content === 'string' ? entry : { ...entry, content: entry.content.map(replaceExcess) },
      )
}

/** What the person has on the screen and what they own, in short. It goes along with every question. */
const Snapshot = v.object({
  /** The language of the page. */
  lingua: v.optional(v.picklist(['pt', 'en', 'es', 'ru', 'zh'])),
  vista: v.picklist(['thread', 'principal']),
  /** Its id and title, and whether Auto MCP, the web search and the Tracker are on. For a Vault thread the title is left out. */
  threadAberta: v.nullable(v.object({ i: v.string(), t: v.string(), m: v.boolean(), b: v.boolean(), k: v.boolean() })),
  /** Id, title, folder and tags. */
  threads: v.array(v.object({ i: v.string(), t: v.string(), p: v.string(), g: v.array(v.string()) })),
  pastas: v.array(v.object({ i: v.string(), n: v.string() })),
  /** Id, name, description, and whether it is built in and active. */
  skills: v.nullable(
    v.array(v.object({ i: v.string(), n: v.string(), d: v.string(), b: v.boolean(), a: v.boolean() })),
  ),
  /** The tool servers that are online, each with its tools. */
  mcp: v.nullable(v.array(v.object({ n: v.string(), f: v.array(v.string()) }))),
})
export type ConciergeSnapshot = v.InferOutput<typeof Snapshot>

/**
 * The answer is a stream of lines, each "data:" and a `ConciergeLine` as JSON. Something is sent at least every 15 seconds, since
 * the page gives up on a silent connection.
 */
export const askConcierge = route('/concierge/ask', {
  historico: v.pipe(v.array(Entry), v.minLength(1)),
  contexto: v.nullable(Snapshot),
}).answers<never>()

/** `msg` is the finished text of an error; `error` and `values` are the same for translation. */
export type ConciergeLine =
  | { t: 'delta'; txt: string }
  | { t: 'done' }
  | { t: 'erro'; msg: string; error?: string; values?: Record<string, string | number> }

/** How messages begin that the page itself sends to the model. They don't count as questions of the person. */
export const REPORT_PREFIX = '[RELATÓRIO AUTOMÁTICO DA PLATAFORMA]'
export const SYSTEM_PREFIX = '[SISTEMA]'

/** Starts each pasted file, after the person's own words. The file's name follows. */
export const PASTED_FILE_PREFIX = '[Arquivo colado: '

/** A picture with a free licence. */
export interface ConciergeImage {
  img: string
  titulo: string
  /** The web page that the picture comes from. */
  page: string
  /** The name of the image bank. */
  fonte: string
}

export const searchImages = route('/concierge/image-search', {
  termo: v.pipe(v.string(), v.trim(), v.minLength(1), v.maxLength(200)),
}).answers<{ imagens: ConciergeImage[] }>()
