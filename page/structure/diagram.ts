import { flowchart } from '@mermaid-js/diagram-flowchart'
import mermaid from '@mermaid-js/mermaid-base'
import { cleanCard } from '../content/clean'

const ready = mermaid.registerPlugins([flowchart])

/** A flowchart as markup that takes its colours from the properties around it, and never gets too small to be read. */
export const drawFlowchart = async (text: string) => {
  await ready
  // The labels hold people's own words, and none of them is markup.
  const { svg, width } = await mermaid.render('trail', text.replaceAll('<', '#lt;'))
  // As one picture it would have to be described; its labels can be read instead.
  const drawing = cleanCard(svg).replace(/ role="img" aria-roledescription="\w+"/, '')
  return `<div style="min-width: ${Math.round(width * 0.7)}px">${drawing}</div>`
}
