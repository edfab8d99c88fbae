import { ALLOWED_COMMANDS } from '../../../common/mcp/servers'
import { choiceBar } from '../../kernel/choices'
import { bound } from '../../kernel/fields'
import { icon, iconButton, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import type { ServerFields } from './distributed-servers'
import { mcpAdmCancelarEd, mcpAdmSalvar, type ServerForm } from './distribution'

/** Portuguese; translated when shown. */
const FIELDS: { name: keyof ServerFields; label: string; help: string; example?: string }[] = [
  {
    name: 'nome',
    label: 'Nome',
    help: 'Identificador do servidor: aparece na lista do usuário e para a IA. Ex.: arquivos.',
    example: 'Ex.: arquivos',
  },
  {
    name: 'descricao',
    label: 'Descrição curta',
    help: 'Frase curta mostrada ao usuário e à IA explicando o que o servidor faz.',
    example: 'Ex.: acesso de leitura aos documentos da empresa',
  },
  {
    name: 'url',
    label: 'Endereço na nuvem (https://...) — opcional',
    help: 'Para servidores hospedados na internet (modelo Magnific/Claude connectors): o usuário não instala nada e o login do provedor abre no navegador. Se preencher, deixe o comando vazio — use um OU outro.',
    example: 'https://mcp.example.com/mcp',
  },
  {
    name: 'command',
    label: 'Comando local (whitelist: {lista})',
    help: 'Programa que roda na máquina do usuário (padrão stdio — útil para AI local). Por segurança, a distribuição só aceita comandos da whitelist.',
    example: 'Ex.: npx',
  },
  {
    name: 'args',
    label: 'Argumentos (espaço separa; aspas para caminhos com espaço)',
    help: 'Parâmetros passados ao comando, na ordem. Ex.: -y @empresa/mcp-documentos.',
    example: 'Ex.: -y @empresa/mcp-documentos',
  },
  {
    name: 'env',
    label: 'Variáveis de ambiente (opcional; uma CHAVE=valor por linha)',
    help: 'Chaves e configurações entregues ao servidor (ex.: API_KEY=...). Evite distribuir segredos sem necessidade.',
  },
]

const RECIPES = `https://mcp.example.com/mcp

mcp add --transport http example https://mcp.example.com/mcp

{ "mcpServers": { "files": { "command": "npx", "args": ["-y", "@modelcontextprotocol/server-filesystem", "/docs"] } } }`

const field = ({ fields, explained }: ServerForm, { name, label, help, example = '' }: (typeof FIELDS)[number]) => {
  const text = t(label, { lista: ALLOWED_COMMANDS.join(', ') })
  const explain = () => {
    if (!explained.delete(name)) explained.add(name)
    redraw()
  }
  const id = `mcpAdm-${name}`
  return html`<div>
    <div class="row">
      <label for=${id}>${text}</label>
      ${iconButton('circle-help', t('O que é {nome}?', { nome: text }), explain, {
        title: t('O que é isto?'),
        expanded: explained.has(name),
      })}
    </div>
    ${explained.has(name) ? html`<p class="console-note">${t(help)}</p>` : ''}
    ${
      name === 'env'
        ? html`<textarea class="field" id=${id} rows="3" spellcheck="false" ${bound(fields, 'env')}></textarea>`
        : html`<input class="field" id=${id} autocomplete="off" placeholder=${t(example)} ${bound(fields, name)} />`
    }
  </div>`
}

const pasted = (form: ServerForm) => html`<div>
  <label for="mcpAdmJson">Cole a receita como vem na página do MCP (JSON, endereço ou comando)</label>
  <textarea
    class="field"
    id="mcpAdmJson"
    rows="7"
    spellcheck="false"
    placeholder=${RECIPES}
    ${bound(form, 'recipe')}
  ></textarea>
  <p class="console-note">
    Aceita um endereço https (servidor na nuvem: o login abre no navegador, sem instalar nada), a linha "mcp add" da documentação do servidor ou o JSON com "mcpServers". A distribuição só leva comandos da whitelist ou endereços https; o resto é recusado com um aviso.
  </p>
</div>`

/** The form for a server: a pasted recipe, or separate fields. */
export const mcpAdmFormHtml = (form: ServerForm) => {
  const choose = (mode: ServerForm['mode']) => {
    form.mode = mode
    redraw()
  }
  return html`<form class="server-form" novalidate @submit=${() => mcpAdmSalvar(form)}>
    ${choiceBar(
      {
        campos: html`${icon('keyboard')}Campos (avançado)`,
        json: html`${icon('clipboard-paste')}Colar JSON (recomendado)`,
      },
      form.mode,
      choose,
    )}
    ${form.mode === 'json' ? pasted(form) : FIELDS.map(one => field(form, one))}
    <div class="row">
      <button class="btn go" ?disabled=${!!form.isSaving}>${icon('save')}Salvar</button>
      ${wordButton(t('Cancelar'), mcpAdmCancelarEd, 'quiet')}
    </div>
  </form>`
}
