import type { AnalysisOptions, PartAnalysis } from './analysis'

const HEADINGS: Record<AnalysisOptions['lang'], [part: string, concepts: string, relations: string, unread: string]> = {
  pt: ['Parte', 'Conceitos', 'Relações', 'Esta parte não pôde ser analisada. As perguntas a encontram pelo texto.'],
  en: ['Part', 'Concepts', 'Relations', 'This part could not be analysed. Questions find it by its text.'],
  es: ['Parte', 'Conceptos', 'Relaciones', 'Esta parte no se pudo analizar. Las preguntas la encuentran por su texto.'],
  ru: ['Часть', 'Понятия', 'Связи', 'Эту часть не удалось проанализировать. Вопросы находят её по тексту.'],
  zh: ['部分', '概念', '关系', '此部分无法分析，但提问时仍可按原文找到。'],
}

/** What an analysis found, as Markdown for people; null stands for a part that couldn't be analysed. */
export const analysisAsMarkdown = (analyses: (PartAnalysis | null)[], lang: AnalysisOptions['lang']) => {
  const [part, concepts, relations, unread] = HEADINGS[lang]
  return analyses
    .map((analysis, at) => {
      const nodes = analysis?.graph.nodes ?? []
      const edges = analysis?.graph.edges ?? []
      const labels = new Map(nodes.map(({ id, label }) => [id, label]))
      const lines = nodes.map(({ label, summary }) => `- **${label}**${summary && `: ${summary}`}`)
      const links = edges.map(one => `- ${labels.get(one.source)} → ${one.relation} → ${labels.get(one.target)}`)
      return [
        analyses.length > 1 && `## ${part} ${at + 1}`,
        analysis ? analysis.summary : unread,
        lines.length && `### ${concepts}\n\n${lines.join('\n')}`,
        links.length && `### ${relations}\n\n${links.join('\n')}`,
      ]
        .filter(Boolean)
        .join('\n\n')
    })
    .join('\n\n')
}
