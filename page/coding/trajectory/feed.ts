import type { TrajectoryEntry } from '../../../common/coding'
import { t } from '../../kernel/language'
import { longList } from '../../kernel/long-lists'
import { html } from '../../kernel/markup'
import { hsFmtDur, hsFmtTok } from './numbers'

const CHIPS: Record<TrajectoryEntry['tipo'], string> = {
  input: 'USER',
  assistant: 'ASSISTANT',
  modelo: 'MODEL',
  tool: 'TOOL',
}

const hsTextoEntrada = (entry: TrajectoryEntry) => {
  if ('texto' in entry) return entry.texto
  if (entry.tipo === 'tool') {
    const args = entry.args ? ` ${JSON.stringify(entry.args).slice(0, 160)}` : ''
    return entry.nome + args + (entry.resumo && `  →  ${entry.resumo}`)
  }
  const { inicio, fim, ttft } = entry
  return [
    t('chamada ao modelo'),
    hsFmtDur(fim - inicio),
    ttft !== null && `TTFT ${hsFmtDur(ttft)}`,
    entry.in && `in ${hsFmtTok(entry.in)}`,
    entry.out && `out ${hsFmtTok(entry.out)}`,
  ]
    .filter(Boolean)
    .join(' · ')
}

const ROW_HEIGHT_PX = 34

/** A list of the steps whose text contains `filter`, which must be in lower case. */
export const hsFeedHtml = (entries: TrajectoryEntry[], filter: string) => {
  const found = filter ? entries.filter(entry => hsTextoEntrada(entry).toLowerCase().includes(filter)) : entries
  if (!found.length) return html`<p class="faint">Nada casa com a busca.</p>`
  return html`<div class="feed">
    ${longList(
      found,
      ROW_HEIGHT_PX,
      entry =>
        html`<li class="minor"><em class=${entry.tipo}>${CHIPS[entry.tipo]}</em><span>${hsTextoEntrada(entry)}</span></li>`,
    )}
  </div>`
}
