import './dashboard.css'
import { type Metrics, readMetrics } from '../../../common/console/platform'
import type { Role } from '../../../common/invites'
import { callService } from '../../account/call-service'
import { newSource } from '../../account/source'
import { type IconName, icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { avatarIniciais, ROLE_COLORS } from './person'
import { fmtNum, papelLabel, viewedScope } from './role'
import { consoleTabs } from './tabs'
import { apiName, dayEnds } from './usage'

const metrics = newSource('metrics', () => callService(readMetrics, viewedScope()))

const sum = (counts: Record<string, number>) => Object.values(counts).reduce((all, one) => all + one, 0)

const figure = (picture: IconName, count: unknown, label: unknown) =>
  html`<div><b>${count}</b><span class="row minor">${icon(picture, 'faint')} ${label}</span></div>`

const usageByApi = ({ tokens7, msgs7, tokensHoje, nomes }: Metrics) => {
  const apis = Object.entries(tokens7).sort(([, one], [, other]) => other - one)
  const longest = Math.max(1, msgs7.image, ...apis.map(([, tokens]) => tokens))
  const bar = (label: unknown, count: number, look = '') => html`<div class="bar ${look}">
    <span class="cut">${label}</span>
    <span class="track">${count ? html`<i style="width: ${Math.round((count / longest) * 100)}%"></i>` : ''}</span>
    <b>${fmtNum(count)}</b>
  </div>`
  return html`<section class="console-card">
    <h3>Tokens por API — últimos 7 dias</h3>
    <div class="bars">
      ${apis.map(([id, tokens]) => bar(apiName(id, nomes), tokens))} ${bar(t('Imagem'), msgs7.image, 'counted')}
    </div>
    <p class="console-note">
      Imagem é contada por nº de imagens (não gera tokens). Hoje: <b>${fmtNum(sum(tokensHoje))}</b>
      tokens de texto. ${dayEnds()}
    </p>
  </section>`
}

const ROLES: [Role, string][] = [
  ['superadmin', 'SuperAdmin:'],
  ['orgadmin', 'Empresa:'],
  ['member', 'Membro:'],
  ['domestic', 'Doméstico:'],
]

const people = ({ porPapel }: Metrics) => html`<section class="console-card">
  <h3>Usuários por papel</h3>
  <div class="shares">
    ${ROLES.map(([role]) => (porPapel[role] ? html`<i style="--part: ${porPapel[role]}; --role: ${ROLE_COLORS[role]}"></i>` : ''))}
  </div>
  ${ROLES.map(
    ([role, label]) =>
      html`<p class="row share" style="--role: ${ROLE_COLORS[role]}">${t(label)}<b>${porPapel[role]}</b></p>`,
  )}
</section>`

const consumers = ({ topUsuarios }: Metrics) => html`<section class="console-card">
  <h3>Maiores consumidores (7d)</h3>
  <table class="console-table consumers">
    <thead><tr><th>Usuário</th><th>Papel</th><th class="number">Threads</th><th class="number">Tokens</th></tr></thead>
    <tbody>
      ${topUsuarios.map(({ uid, name, role, threads, tokens7 }) => {
        const who = name || uid.slice(0, 10)
        return html`<tr>
          <td><span class="row member">${avatarIniciais(who)}<span class="cut">${who}</span></span></td>
          <td class="muted">${papelLabel(role)}</td>
          <td class="number">${threads}</td>
          <td class="number"><b>${fmtNum(tokens7)}</b></td>
        </tr>`
      })}
    </tbody>
  </table>
  ${topUsuarios.length ? '' : html`<p class="console-empty">Sem uso ainda.</p>`}
</section>`

consoleTabs.add({
  name: 'painel',
  label: 'Painel',
  icon: 'chart-line',
  order: 10,
  enter: metrics.load,
  view: () =>
    metrics.view(
      data => html`
        <section class="console-card figures">
          ${figure('users', data.totalUsers, data.totalUsers === 1 ? t('usuário') : t('usuários'))}
          ${figure('messages-square', fmtNum(data.totalThreads), data.totalThreads === 1 ? t('thread') : t('threads'))}
          ${figure('laptop', data.activeDevices, data.activeDevices === 1 ? t('device ativo (30d)') : t('devices ativos (30d)'))}
          ${figure('zap', fmtNum(sum(data.tokens7)), t('tokens texto (7d)'))}
        </section>
        <div class="dashboard-pair">${usageByApi(data)} ${people(data)}</div>
        ${consumers(data)}
        <p class="console-note">
          O tempo de uso na plataforma não aparece: é uma estimativa por heartbeat (some quando a aba fica em segundo plano); por isso não vira número cheio aqui.
        </p>`,
    ),
})
