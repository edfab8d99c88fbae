import { partirFences } from '../content/fences'
import { renderMarkdown } from '../content/markdown'
import { now } from '../kernel/clock'
import { fmtDateTime, t } from '../kernel/language'
import { escapeHtml } from '../kernel/text'
import { executedLabel } from './plan'
import { continuedText, decisionBefore, type Step, trilhaMermaid, trilhaTemaLink } from './trail'

const list = (head: string, items: string[]) =>
  items.length ? ['', `**${head}:**`, ...items.map(one => `- ${one}`)] : []

/** One step of a trail as Markdown. */
export const trilhaEtapaMd = (steps: Step[], at: number) => {
  const { continuacao, prompt, resumo, ramos, perguntas, passos, resultado } = steps[at]
  const link = trilhaTemaLink(steps, at)
  return [
    ...(continuacao ? [`- **${t('Tipo')}**: ${continuedText()}`] : []),
    ...(prompt ? [`- **${t('Pedido')}**: ${prompt}`] : []),
    `- **${t('Abordagem')}**: ${resumo}`,
    ...(link
      ? [
          `- ${t(
            '**Tema**: aprofunda o ramo "{ramo}" da Etapa {n} — mesmo tema, então o fluxo liga lá em vez de abrir braço novo.',
            { ramo: steps[link.step].ramos[link.branch].nome, n: link.step + 1 },
          )}`,
        ]
      : []),
    ...list(
      t('Ramos de análise'),
      ramos.map(({ nome, detalhe }) => `**${nome || t('Ramo')}**${detalhe && ` — ${detalhe}`}`),
    ),
    ...list(t('Perguntas-chave'), perguntas),
    ...list(t('Passos'), passos),
    ...(at ? ['', `- **${t('Como se ligam')}**: ${decisionBefore(steps, at)}`] : []),
    ...(resultado ? ['', '---', '', `**${t('Resultado executado pela IA')}:**`, '', resultado] : []),
  ].join('\n')
}

/** A whole trail as a Markdown document, for other programs. */
export const montarTrilhaMarkdown = (title: string, steps: Step[]) =>
  [
    `# ${t('Trilha do Modo Estrutura')}`,
    '',
    `- Thread: ${title || t('sem título')}`,
    `- ${t('Gerado em')}: ${fmtDateTime(now())}`,
    `- ${t('Etapas')}: ${steps.length}`,
    '',
    `## ${t('Fluxograma')}`,
    '',
    '```mermaid',
    trilhaMermaid(steps),
    '```',
    '',
    `## ${t('Caminho e decisões')}`,
    '',
    ...steps.flatMap(({ executado }, at) => [
      `### ${t('Etapa {n}', { n: at + 1 })} — ${
        executado ? `✓ ${t('executado: {o_que}', { o_que: executedLabel(executado) })}` : t('aguardando execução')
      }`,
      trilhaEtapaMd(steps, at),
      '',
    ]),
  ].join('\n')

/** Markdown as HTML that needs no scripts. HTML in the text stays text. */
export const trilhaRenderMd = (text: string) =>
  partirFences(text)
    .map(part =>
      part.type === 'code'
        ? `<pre class="code-block">${escapeHtml(part.code)}</pre>`
        : renderMarkdown(part.value, true),
    )
    .join('')
