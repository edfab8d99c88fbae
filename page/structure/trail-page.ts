import { now } from '../kernel/clock'
import { fmtDateTime, i18nLocale, t } from '../kernel/language'
import { escapeHtml } from '../kernel/text'
import { executedLabel } from './plan'
import { continuedText, decisionBefore, type Step, stepName, trilhaMermaid } from './trail'
import { trilhaRenderMd } from './trail-markdown'
import css from './trail-page.css?inline'

const badge = (look: string, text: string) => `<span class="badge ${look}">${escapeHtml(text)}</span>`

const row = (head: string, text: string) => `<p><b>${head}:</b> ${escapeHtml(text)}</p>`

const list = (head: string, kind: 'ul' | 'ol', items: string[]) =>
  items.length ? `<h3>${head}</h3><${kind}>${items.map(item => `<li>${item}</li>`).join('')}</${kind}>` : ''

const card = (steps: Step[], at: number) => {
  const { continuacao, executado, prompt, resumo, ramos, perguntas, passos, resultado } = steps[at]
  const branches = ramos.map(
    ({ nome, detalhe }) => `<b>${escapeHtml(nome || t('Ramo'))}</b>${detalhe && ` — ${escapeHtml(detalhe)}`}`,
  )
  return `<section>
<h2><span class="pill">${t('Etapa {n}', { n: at + 1 })}</span> ${escapeHtml(stepName(steps[at], 90))} ${
    continuacao ? badge('more', t('continuação')) : ''
  } ${executado ? badge('done', executedLabel(executado)) : badge('waits', t('aguardando execução'))}</h2>
${continuacao ? row(t('Tipo'), continuedText()) : ''}${prompt ? row(t('Pedido'), prompt) : ''}${row(t('Abordagem'), resumo)}
${list(t('Ramos de análise'), 'ul', branches)}
${list(t('Perguntas-chave'), 'ul', perguntas.map(escapeHtml))}
${list(t('Passos'), 'ol', passos.map(escapeHtml))}
${at ? `<p class="link">${t('Como se ligam')}: ${escapeHtml(decisionBefore(steps, at))}</p>` : ''}
${resultado ? `<h3>${t('Resultado executado pela IA')}</h3><div class="result">${trilhaRenderMd(resultado)}</div>` : ''}
</section>`
}

/** A trail as a self-contained HTML page. Its security policy blocks scripts, whatever the texts contain. */
export const montarTrilhaHTML = (title: string, steps: Step[], drawing?: string) => `<!doctype html>
<html lang="${i18nLocale()}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${t('Trilha do Modo Estrutura')} — ${escapeHtml(title || 'Thread')}</title>
<style>${css}</style>
</head>
<body>
<header>
<p class="logo">◈ Velmora</p>
<h1>${t('Trilha do Modo Estrutura')}</h1>
<p>Thread: <b>${escapeHtml(title || t('sem título'))}</b> · ${t('Gerado em')} ${fmtDateTime(now())} · ${t('{n} etapa(s)', { n: steps.length })}</p>
</header>
<section>
<h2>${t('Fluxograma do caminho')}</h2>
<div class="mermaid">${drawing ?? `<pre>${escapeHtml(trilhaMermaid(steps))}</pre>`}</div>
</section>
${steps.map((_, at) => card(steps, at)).join('\n')}
<footer>${t('Gerado pelo Modo Estrutura do Velmora.')}</footer>
</body>
</html>
`
