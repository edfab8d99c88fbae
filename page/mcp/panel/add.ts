import { edition } from '../../account/settings'
import { choiceBar } from '../../kernel/choices'
import { formValues } from '../../kernel/fields'
import { icon, wordButton } from '../../kernel/icon'
import { t, translatedError } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { newTaskRunner, spinnerIf } from '../../kernel/work'
import { velmoraMcp } from '../servers/bridge'
import { mcpParseJsonConfig, type RecipeEntry } from '../servers/recipe'
import { programFields, typedProgram } from './program-fields'
import type { AddFormState } from './state'

export const mcpMostrarAddForm = () => {
  state.mcpPanel.adding = { mode: 'json', work: newTaskRunner() }
  redraw(() => document.querySelector<HTMLElement>('.mcp-panel textarea')?.focus())
}

const mcpCancelarAdd = () => {
  state.mcpPanel.adding = null
  redraw()
}

/** Installs servers one after the other, so that they are listed in the recipe's order. Returns the failures. */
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

const mcpSalvarAdd = (event: Event) => {
  const form = state.mcpPanel.adding!
  const fields = formValues(event)
  return form.work.run(async () => {
    const entries = form.mode === 'campos' ? [typedProgram(fields)] : mcpParseJsonConfig(fields.recipe)
    // A token that was typed beside a recipe isn't for this server.
    const token = form.mode === 'campos' ? '' : fields.token
    // The token would also be sent to the other servers.
    if (token && entries.length > 1) throw translatedError('um token é de um só servidor — instale esse sozinho')
    const failures = await install(entries, token)
    if (failures.length < entries.length && state.mcpPanel.adding === form) {
      state.mcpPanel.adding = null
      // With the recommendations folded, the new server is in sight.
      state.mcpPanel.isFolded = true
    }
    if (failures.length) {
      const text = failures.join(' | ')
      // If the form was closed, a notice says it, and stays until the person closes it.
      if (state.mcpPanel.adding !== form) coopToast(`MCP: ${text}`, () => {})
      return { text }
    }
    if (entries.length > 1) coopToast(t('{n} servidores MCP instalados.', { n: entries.length }))
    else coopToast(t('Servidor MCP "{nome}" instalado.', { nome: entries[0].nome }))
    return undefined
  })
}

const SERVER = edition.isDesktop
  ? '"files": { "command": "npx", "args": ["-y", "@modelcontextprotocol/server-filesystem", "/docs"] }'
  : '"example": { "url": "https://mcp.example.com/mcp" }'

const EXAMPLES = `https://mcp.example.com/mcp

mcp add --transport http example https://mcp.example.com/mcp

{ "mcpServers": { ${SERVER} } }`

/** Switches between the two forms. Both keep what was typed in them. */
const modes = (adding: AddFormState) => {
  const choices = {
    json: html`${icon('clipboard-paste')}Colar JSON <small>${'(mcpServers)'}</small>`,
    campos: html`${icon('keyboard')}Preencher campos`,
  }
  return choiceBar(choices, adding.mode, mode => {
    adding.mode = mode
    redraw(() => document.querySelector<HTMLElement>('#mcpAddForm :is(input, textarea):not([hidden] *)')?.focus())
  })
}

export const addForm = () => {
  const adding = state.mcpPanel.adding!
  return html`<form id="mcpAddForm" @submit=${mcpSalvarAdd} @input=${adding.work.forget}>
    <h3>Novo servidor MCP</h3>
    ${edition.isDesktop ? modes(adding) : nothing}
    <div class="way" ?hidden=${adding.mode !== 'json'}>
      <label>
        <span>Cole a receita como vem na página do MCP (JSON, endereço ou comando)</span>
        <textarea class="field" name="recipe" rows="7" spellcheck="false" autocapitalize="off" placeholder=${EXAMPLES}></textarea>
      </label>
      <label>
        <span>Bearer token (opcional — se o servidor exigir chave e você não quiser usar o login OAuth)</span>
        <input class="field" name="token" type="password" autocomplete="new-password" spellcheck="false" placeholder=${'sk-...'} />
      </label>
      <p class="muted">
        ${t(
          edition.isDesktop
            ? 'Vale o endereço https://… de um servidor na nuvem (nada é instalado, e o login abre no seu navegador), a linha "mcp add" da documentação dele ou o JSON "mcpServers" com nome, command, args e env. Cada servidor pede uma confirmação ao ser instalado.'
            : 'Vale o endereço https://… de um servidor na nuvem, a linha "mcp add" da documentação dele ou o JSON "mcpServers". Nada é instalado no aparelho, e o login abre em uma janela do navegador. Instale apenas servidores de origem confiável.',
        )}
      </p>
    </div>
    ${edition.isDesktop ? html`<div class="way" ?hidden=${adding.mode !== 'campos'}>${programFields()}</div>` : nothing}
    <p class="says-bad" role="alert">${adding.work.status?.text && `MCP: ${adding.work.status.text}`}</p>
  </form>`
}

export const addButtons = () => {
  const busy = !!state.mcpPanel.adding?.work.busy
  return html`
    ${wordButton(t('Voltar'), mcpCancelarAdd)}
    <button class="btn go" form="mcpAddForm" ?disabled=${busy}>
      ${spinnerIf(busy)}Instalar
    </button>`
}
