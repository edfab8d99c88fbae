import type { TrajectoryEntry } from '../../../common/coding'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { hsFmtDur } from './numbers'

type Span = [start: number, end: number]

const spanOf = (entry: TrajectoryEntry): Span => {
  if (entry.tipo === 'input') return [entry.ts, entry.ts + 1]
  return 'ts' in entry ? [entry.ts, entry.ts] : [entry.inicio, entry.fim]
}

/** The time from the beginning of the first entry to the end of the last; null without entries. */
export const hsTrajIntervalos = (entries: TrajectoryEntry[]): Span | null => {
  if (!entries.length) return null
  let [start, end] = [Number.POSITIVE_INFINITY, 0]
  for (const [from, to] of entries.map(spanOf)) {
    start = Math.min(start, from)
    end = Math.max(end, to)
  }
  return [start, Math.max(end, start + 1)]
}

const ROWS: [tipo: TrajectoryEntry['tipo'], label: string][] = [
  ['input', 'Input'],
  ['modelo', 'Model'],
  ['tool', 'Tools'],
]

/** Shows on a time line when each step ran, and for how long. */
export const hsLinhaTempo = (entries: TrajectoryEntry[]) => {
  const span = hsTrajIntervalos(entries)
  if (!span) return html`<p class="faint">Sem eventos ainda — mande o primeiro pedido.</p>`
  const total = span[1] - span[0]
  const bar = (entry: TrajectoryEntry) => {
    const [from, to] = spanOf(entry)
    const left = Math.max(0, ((from - span[0]) / total) * 100).toFixed(2)
    const width = Math.max(0.4, ((to - from) / total) * 100).toFixed(2)
    const title = `${entry.tipo === 'tool' ? entry.nome : entry.tipo} · ${hsFmtDur(to - from)}`
    return html`<i style="left:${left}%;width:${width}%" title=${title}></i>`
  }
  return html`<div class="timeline">
    ${ROWS.map(
      ([tipo, label]) => html`<div class="track ${tipo}">
        <span>${t(label)}</span>
        <div>${entries.filter(entry => entry.tipo === tipo).map(bar)}</div>
      </div>`,
    )}
  </div>`
}
