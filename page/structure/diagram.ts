import { flowchart } from '@mermaid-js/diagram-flowchart'
import mermaid from '@mermaid-js/mermaid-base'
import { cleanCard } from '../content/clean'

const ready = mermaid.registerPlugins([flowchart])

/** Draws a flowchart as SVG. CSS properties around it set its colours, and a minimum width keeps it readable. */
export const drawFlowchart = async (text: string) => {
  await ready
  // The labels contain people's own words, which must not become markup.
  const { svg, width } = await mermaid.render('trail', text.replaceAll('<', '#lt;'))
  // Without the role of an image, screen readers can read the labels.
  const drawing = cleanCard(svg).replace(/ role="img" aria-roledescription="\w+"/, '')
  return `<div style="min-width: ${Math.round(width * 0.7)}px">${drawing}</div>`
}
