import './tool-servers.css'
import type { DistributedServer } from '../../../common/mcp/servers'
import { choiceBar } from '../../kernel/choices'
import { askConfirmation } from '../../kernel/dialog'
import { bound, option } from '../../kernel/fields'
import { isPhone } from '../../kernel/frame'
import { icon, rowAction, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { type CatalogueEntry, catalogueView } from '../../mcp/servers/catalogue'
import { organisations } from '../company/lists'
import { seesPlatform } from '../company/role'
import { consoleTabs } from '../company/tabs'
import { withoutServer, withServer } from './distributed-servers'
import {
  distribution,
  distributionState,
  mcpAdmCatEscopoEfetivo,
  mcpAdmEditar,
  mcpAdmGravar,
  mcpAdmTrocarOrg,
  type Scope,
} from './distribution'
import { mcpAdmFormHtml } from './distribution-form'

type Distribution = NonNullable<typeof distribution.value>

const remove = async (scope: Scope, server: DistributedServer) => {
  const text = t('Deixar de distribuir "{nome}"? Os desktops removem na próxima sincronização.', { nome: server.nome })
  if (!(await askConfirmation(text, t('Remover da distribuição'), true))) return
  await mcpAdmGravar(scope, list => withoutServer(list, server))
}

const serverRow = (scope: Scope, server: DistributedServer) => {
  const { nome, descricao, command, args, url } = server
  return html`<li class="row">
    ${icon(url ? 'cloud' : 'terminal')}
    <div class="grow">
      <p><strong>${nome}</strong>${url ? html`<span class="chip">nuvem</span>` : ''} <span class="muted">${descricao}</span></p>
      <code class="cut">${[command, ...args].join(' ') || url}</code>
    </div>
    ${rowAction('pen', t('Editar'), nome, () => mcpAdmEditar(scope, server))}
    ${rowAction('trash-2', t('Remover da distribuição'), nome, () => remove(scope, server), 'ends')}
  </li>`
}

const section = (scope: Scope, list: DistributedServer[], title: unknown) => {
  const { form } = distributionState()
  return html`<section class="console-card distributed">
    ${title}
    ${list.length ? html`<ul>${list.map(server => serverRow(scope, server))}</ul>` : html`<p class="faint">Nada distribuído ainda.</p>`}
    ${
      form?.scope === scope
        ? mcpAdmFormHtml(form)
        : wordButton(t('Adicionar servidor'), () => mcpAdmEditar(scope), '', 'plus')
    }
  </section>`
}

const organisationChoice = ({ orgId }: Distribution) => {
  const distributing = distributionState()
  return html`<label class="row">
    Empresa:
    <select class="field" ${bound(distributing, 'orgId', mcpAdmTrocarOrg)}>
      ${option(distributing.orgId, '', orgId || distributing.orgId ? t('(minha empresa)') : t('(minha empresa — nenhuma)'))}
      ${organisations.value?.map(one => option(distributing.orgId, one.orgId, one.name))}
    </select>
  </label>`
}

const organisationSection = (lists: Distribution) => {
  const title = html`
    <h3>Por empresa</h3>
    <p class="muted">Vale para todos os usuários da empresa escolhida.</p>
    ${seesPlatform() ? organisationChoice(lists) : ''}`
  if (lists.orgId) return section('org', lists.org, title)
  return html`<section class="console-card distributed">
    ${title}<p class="faint">Escolha a empresa que vai receber estes servidores.</p>
  </section>`
}

const catalogue = (lists: Distribution) => {
  const scope = mcpAdmCatEscopoEfetivo()
  const choose = (next: Scope) => {
    distributionState().scope = next
    redraw()
  }
  const distribute = ({ nome, desc, url }: CatalogueEntry) =>
    mcpAdmGravar(scope, list => withServer(list, { nome, descricao: desc, command: '', args: [], env: {}, url }))
  return catalogueView({
    hint: t(
      'Servidores públicos verificados pela equipe. Um clique distribui para o destino escolhido; o usuário recebe com o selo org/global e o login (OAuth) abre na primeira conexão.',
    ),
    isFolded: isPhone(),
    extra: seesPlatform()
      ? choiceBar(
          {
            global: html`${icon('globe')}Distribuir global`,
            org: html`${icon('building-2')}Distribuir p/ empresa`,
          },
          scope,
          choose,
        )
      : '',
    foot: entry =>
      lists[scope].some(({ nome, url }) => nome === entry.nome || url === entry.url)
        ? html`<span class="row says-good">${icon('check')}distribuindo</span>`
        : wordButton(t('Distribuir'), () => distribute(entry), 'small', 'send'),
  })
}

consoleTabs.add({
  name: 'mcp',
  label: 'MCP',
  icon: 'plug',
  order: 60,
  enter: () => Promise.all([distribution.load(), seesPlatform() && organisations.load()]),
  view: () => html`
    <header class="row console-head">
      <h2>MCP</h2>
      <p>
        Servidores MCP distribuídos aparecem no <b>desktop</b>
        de cada usuário com o selo "org": a pessoa pode desligar na própria máquina, mas não remover. A instalação mostra o comando completo antes de aceitar.
      </p>
    </header>
    ${distribution.view(
      all => html`
        <div class="console-card recommended">${catalogue(all)}</div>
        ${
          seesPlatform()
            ? section(
                'global',
                all.global,
                html`<h3>Global — todos os usuários</h3>
                  <p class="muted">Vale para qualquer conta, com ou sem empresa. Só o SuperAdmin edita.</p>`,
              )
            : ''
        }
        ${organisationSection(all)}`,
    )}`,
})
