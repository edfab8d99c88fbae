import './catalogue.css'
import { type IconName, icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'

/** A public tool server in the cloud. */
export interface CatalogueEntry {
  /** The name of the service, and of its server once that is installed. */
  nome: string
  url: string
  /** Portuguese, as `desc`; translated when shown. */
  cat: string
  icone: IconName
  /** What access takes: nothing, a sign-in, or a key, if the service only lets registered programs sign in. */
  auth: 'aberto' | 'oauth' | 'chave'
  desc: string
}

export const MCP_CATALOGO: CatalogueEntry[] = [
  {
    nome: 'Context7',
    url: 'https://mcp.context7.com/mcp',
    cat: 'Código',
    icone: 'book-open',
    auth: 'aberto',
    desc: 'Documentação atualizada de libs e frameworks direto no prompt.',
  },
  {
    nome: 'GitHub',
    url: 'https://api.githubcopilot.com/mcp/',
    cat: 'Código',
    icone: 'git-branch',
    auth: 'chave',
    desc: 'Repositórios, issues, pull requests e busca de código.',
  },
  {
    nome: 'Sentry',
    url: 'https://mcp.sentry.dev/mcp',
    cat: 'Código',
    icone: 'bug',
    auth: 'oauth',
    desc: 'Erros e traces de produção explicados com contexto.',
  },
  {
    nome: 'Figma',
    url: 'https://mcp.figma.com/mcp',
    cat: 'Design',
    icone: 'pen-tool',
    auth: 'chave',
    desc: 'Arquivos, componentes e designs vivos do seu time.',
  },
  {
    nome: 'Notion',
    url: 'https://mcp.notion.com/mcp',
    cat: 'Produtividade',
    icone: 'notebook-pen',
    auth: 'oauth',
    desc: 'Busca, leitura e escrita de páginas e bancos de dados.',
  },
  {
    nome: 'Linear',
    url: 'https://mcp.linear.app/mcp',
    cat: 'Produtividade',
    icone: 'list-checks',
    auth: 'oauth',
    desc: 'Issues, projetos e ciclos do time sem sair do chat.',
  },
  {
    nome: 'Atlassian',
    url: 'https://mcp.atlassian.com/v2/mcp',
    cat: 'Produtividade',
    icone: 'square-kanban',
    auth: 'oauth',
    desc: 'Jira e Confluence no dia a dia do projeto.',
  },
  {
    nome: 'Slack',
    url: 'https://mcp.slack.com/mcp',
    cat: 'Comunicação',
    icone: 'messages-square',
    auth: 'chave',
    desc: 'Lê canais, busca conversas e resume o que aconteceu.',
  },
  {
    nome: 'Tavily',
    url: 'https://mcp.tavily.com/mcp',
    cat: 'Pesquisa',
    icone: 'search',
    auth: 'oauth',
    desc: 'Busca na web calibrada para respostas de IA.',
  },
  {
    nome: 'Firecrawl',
    url: 'https://mcp.firecrawl.dev/v2/mcp-oauth',
    cat: 'Pesquisa',
    icone: 'flame',
    auth: 'oauth',
    desc: 'Transforma qualquer site em texto limpo para análise.',
  },
  {
    nome: 'Stripe',
    url: 'https://mcp.stripe.com/',
    cat: 'Negócios',
    icone: 'credit-card',
    auth: 'oauth',
    desc: 'Clientes, faturas, pagamentos e disputas sob consulta.',
  },
  {
    nome: 'Amplitude',
    url: 'https://mcp.amplitude.com/mcp',
    cat: 'Negócios',
    icone: 'chart-line',
    auth: 'oauth',
    desc: 'Analytics do produto: métricas, cohorts e tendências.',
  },
]

const access = ({ auth }: CatalogueEntry) => {
  if (auth === 'aberto') return html`<small class="open" title="Funciona sem login">aberto</small>`
  if (auth === 'oauth') return html`<small title="O login abre na primeira conexão">login OAuth</small>`
  return html`<small title="O login deste serviço só aceita programas registrados: cole uma chave sua">chave própria</small>`
}

const card = (
  entry: CatalogueEntry,
  foot?: (entry: CatalogueEntry) => unknown,
) => html`<li data-id=${entry.nome.toLowerCase()}>
  <div class="row name">${icon(entry.icone)}<strong class="grow cut">${entry.nome}</strong>${access(entry)}</div>
  <p class="muted">${t(entry.desc)}</p>
  <div class="row foot"><span class="faint">${t(entry.cat)}</span>${foot?.(entry)}</div>
</li>`

interface CatalogueOptions {
  /** Replaces the usual hint. Already translated. */
  hint?: string
  /** Shows between the hint and the cards. */
  extra?: unknown
  /** The buttons at the foot of an entry's card. */
  foot?: (entry: CatalogueEntry) => unknown
  /** Shows the title alone until somebody opens it. */
  isFolded?: boolean
}

/** The services that we recommend, as a block of cards. */
export const catalogueView = ({ hint, extra, foot, isFolded = false }: CatalogueOptions) => html`<details
  class="mcp-catalogue"
  ?open=${!isFolded}
>
  <summary class="soft">${icon('sparkles')}Recomendados pelo Velmora${icon('chevron-down')}</summary>
  <p class="muted">${
    hint ??
    t(
      'Servidores públicos na nuvem, verificados pela equipe. Um clique instala; o login (OAuth) abre na primeira conexão. A conversa é direta do seu aparelho com o provedor.',
    )
  }</p>
  ${extra ?? nothing}
  <ul>${MCP_CATALOGO.map(entry => card(entry, foot))}</ul>
</details>`
