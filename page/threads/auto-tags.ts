import { t } from '../kernel/language'
import type { Thread } from './thread'

const MODE_TAGS = { texto: 'texto', codigo: 'código', imagem: 'imagem' }

/** Tags with their keywords. The first one that matches is used. A star stands for any ending. */
const TOPICS: [string, string][] = [
  [
    'programação',
    'react, vue, angular, css, html, javascript, typescript, python, java, c++, sql, api, função, function, código, bug, erro, deploy',
  ],
  ['design', 'imagem, foto, desenh*, ilustra, logo, banner, arte, render'],
  ['marketing', 'marketing, campanha, post, instagram, redes sociais, anúncio, público'],
  ['planejamento', 'planej*, estratégia, cronograma, meta, objetivo, roadmap'],
  ['escrita', 'texto, redação, escrever, artigo, e-mail, email, carta, resumo'],
  ['análise', 'dados, análise, gráfico, planilha, relatório, estatística'],
]

const topics = TOPICS.map(([tag, words]) => {
  const patterns = words.split(', ').map(word => {
    const text = word.replace('*', '').replaceAll('+', '\\+')
    return word.endsWith('*') ? text : `${text}(?![a-z0-9_])`
  })
  return { tag, words: new RegExp(`(?<![a-z0-9_])(?:${patterns.join('|')})`) }
})

/** Tags a thread with its mode and at most one topic, in the person's language, up to six tags. The caller saves. */
export const autoTagThread = (thread: Thread, prompt: string, answer = '', mode: keyof typeof MODE_TAGS) => {
  const text = `${prompt} ${answer}`.toLowerCase()
  for (const name of [MODE_TAGS[mode], topics.find(topic => topic.words.test(text))?.tag]) {
    if (!name || thread.tags.length >= 6) continue
    const tag = t(name)
    if (!thread.tags.some(one => [name, tag].includes(one.toLowerCase()))) thread.tags.push(tag)
  }
}
