import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { accountState, state } from '../../kernel/state'
import { velmoraMcp } from '../servers/bridge'
import { mcpParseJsonConfig, type RecipeEntry } from '../servers/recipe'

/** The form for new servers, while it shows. */
interface Adding {
  isBusy?: boolean
  failure?: string
}

declare module '../../kernel/state' {
  interface State {
    mcpAdding: Adding | null
  }
}
accountState(() => ({ mcpAdding: null }))

export const mcpMostrarAddForm = () => {
  state.mcpAdding = {}
  redraw(() => document.querySelector<HTMLElement>('.mcp-panel textarea')?.focus())
}

const mcpCancelarAdd = () => {
  state.mcpAdding = null
  redraw()
}

/** One at a time, so that they stand in the list as they do in the recipe. */
const install = async (entries: RecipeEntry[], token: string) => {
  const { mcpPanel } = state
  const failures: string[] = []
  for (const { nome, ...config } of entries) {
    // Somebody else may have signed in meanwhile.
    if (state.mcpPanel !== mcpPanel) break
    try {
      await velmoraMcp.add(nome, { ...config, token })
    } catch (error) {
      failures.push(`${nome}: ${(error as Error).message}`)
    }
  }
  return failures
}

const mcpSalvarAdd = async (event: Event) => {
  event.preventDefault()
  const mine = state.mcpAdding!
  if (mine.isBusy) return
  const fields = new FormData(event.currentTarget as HTMLFormElement)
  mine.failure = undefined
  try {
    const entries = mcpParseJsonConfig(String(fields.get('recipe')))
    const token = String(fields.get('token')).trim()
    // The others would get a key that isn't theirs.
    if (token && entries.length > 1) throw new Error(t('um token é de um só servidor — instale esse sozinho'))
    mine.isBusy = true
    redraw()
    const failures = await install(entries, token)
    if (failures.length) mine.failure = `MCP: ${failures.join(' | ')}`
    if (failures.length < entries.length && state.mcpAdding === mine) {
      state.mcpAdding = null
      // What is new shows at once.
      state.mcpPanel.isFolded = true
    }
    if (mine.failure) {
      // Where the form is gone, a notice says it, and waits until it was read.
      if (state.mcpAdding !== mine) coopToast(mine.failure, () => {})
    } else if (entries.length > 1) coopToast(t('{n} servidores MCP instalados.', { n: entries.length }))
    else coopToast(t('Servidor MCP "{nome}" instalado.', { nome: entries[0].nome }))
  } catch (error) {
    mine.failure = `MCP: ${(error as Error).message}`
  }
  mine.isBusy = false
  redraw()
}

const EXAMPLE = `https://mcp.exemplo.com/mcp

mcp add --transport http exemplo https://mcp.exemplo.com/mcp

{ "mcpServers": { "exemplo": { "url": "https://mcp.exemplo.com/mcp" } } }`

/** On the web a server is an address: programs run on people's own machines only. */
export const addForm = () => html`<form id="mcpAddForm" @submit=${mcpSalvarAdd}>
  <h3>Novo servidor MCP</h3>
  <label>
    <span>Cole a receita como vem na página do MCP (JSON, endereço ou comando)</span>
    <textarea class="field" name="recipe" rows="7" spellcheck="false" autocapitalize="off" placeholder=${EXAMPLE}></textarea>
  </label>
  <label>
    <span>Bearer token (opcional — se o servidor exigir chave e você não quiser usar o login OAuth)</span>
    <input class="field" name="token" type="password" autocomplete="new-password" spellcheck="false" placeholder=${'sk-...'} />
  </label>
  <p class="muted">
    Vale o endereço https://… de um servidor na nuvem, a linha "mcp add" da documentação dele ou o JSON "mcpServers". Nada é instalado no aparelho, e o login abre em uma janela do navegador. Instale apenas servidores de origem confiável.
  </p>
  <p class="says-bad" role="alert">${state.mcpAdding?.failure}</p>
</form>`

export const addButtons = () => {
  const busy = !!state.mcpAdding?.isBusy
  return html`
    <button class="btn" type="button" @click=${mcpCancelarAdd}>Voltar</button>
    <button class="btn go" form="mcpAddForm" ?disabled=${busy}>
      ${busy ? icon('loader-circle', 'ic-spin') : nothing}<span>Instalar</span>
    </button>`
}
