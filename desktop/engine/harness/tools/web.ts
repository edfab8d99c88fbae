import type { searchWeb as route } from '../../../../common/completions'
import { beginning } from '../../../../common/text'
import { readText } from '../../models'
import { MAX_RESULT_CHARS, nativeTool, text } from './tool'

type Answer = ReturnType<NonNullable<(typeof route)['answer']>>

export const searchWeb = nativeTool<{ query: string }>({
  name: 'web_search',
  plugin: 'web-search',
  description: 'Busca na web (provedores da plataforma). Use quando precisar de dados atuais ou fatos fora do projeto.',
  required: { query: text('Consulta de busca') },
  async run({ query }, { models, settings, signal }) {
    if (!query) throw new Error('query vazia.')
    const response = await models.post('/v1/search', JSON.stringify({ query }), signal)
    const body = await readText(response)
    if (response.statusCode !== 200) throw new Error(`busca web falhou: ${response.statusCode}`)
    const { answer, results }: Answer = JSON.parse(body)
    const found = results.slice(0, settings.plugins.config.maxResults)
    if (!found.length && !answer) return `Sem resultados para "${query}".`
    const pages = found.map(
      ({ title, url, content }, at) => `[${at + 1}] ${title || url}\n${content}\nFonte: ${url}\n\n`,
    )
    return beginning(`${answer ? `Resumo: ${answer}\n\n` : ''}${pages.join('')}`, MAX_RESULT_CHARS)
  },
})
