import type { KnowledgeHealth, KnowledgeStatus } from '../../common/knowledge'
import { type IconName, icon } from '../kernel/icon'
import { fmtNumber, t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { dateText } from '../threads/thread'

const percent = (part: number) => fmtNumber(part * 100, 1)

const fact = (symbol: IconName, text: string) => html`<span>${icon(symbol)}${text}</span>`

const types = ({ byType }: KnowledgeHealth) => {
  const counts = Object.entries(byType).map(([type, count]) => `${t(type)}: ${count}`)
  return counts.length ? html`<div class="fine types">${counts.join(' · ')}</div>` : nothing
}

/** The figures of a thread's own base. */
export const baseFacts = ({ health, meta }: KnowledgeStatus) => {
  if (!meta) return html`<p class="muted">Nenhum conhecimento nesta thread ainda.</p>`
  const { nodes, edges, updatedAt } = meta
  const data = updatedAt ? dateText(Date.parse(updatedAt)).slice(0, 10) : '—'
  return html`<div class="minor kb-facts">
    ${fact('network', t('{n} conceitos · {m} relações · atualizado {data}', { n: nodes, m: edges, data }))}
    ${
      health?.nodes
        ? html`${fact(
            'activity',
            t('Saúde: {n} isolado(s) · {m} componente(s) · densidade {d}%', {
              n: health.orphanNodes,
              m: health.components,
              d: percent(health.density),
            }),
          )}
          ${types(health)}`
        : nothing
    }
  </div>`
}

/** The figures of a base at the service, for a conversation's panel. Only for a project do they say how often its base helped. */
export const panelFacts = ({ health, meta, stats }: KnowledgeStatus, isProject: boolean) => {
  // Not empty: a document without concepts, such as a table of figures, can still be searched.
  if (!health && meta?.docs.length) return nothing
  if (!health) {
    return html`<p class="faint">${
      isProject
        ? t('A base deste projeto ainda não tem documentos.')
        : t('A base desta thread ainda não tem documentos.')
    }</p>`
  }
  const { nodes: n, edges: m, density, orphanNodes, components } = health
  return html`<div class="minor kb-facts">
    ${fact('network', t('{n} conceitos · {m} relações · densidade {d}%', { n, m, d: percent(density) }))}
    ${fact('activity', t('Saúde: {n} isolado(s) · {m} componente(s)', { n: orphanNodes, m: components }))} ${types(health)}
    ${
      isProject
        ? fact('target', t('Eficácia: {n} acertos · {m} sem contexto', { n: stats.hits, m: stats.misses }))
        : nothing
    }
  </div>`
}
