import type { searchWeb as route } from '../../../../common/completions'
import { beginning } from '../../../../common/text'
import { readText } from '../../models'
import { LONGEST, nativeTool, text } from './tool'

type Answer = ReturnType<NonNullable<(typeof route)['answer']>>

export const searchWeb = nativeTool<{ query: string }>({
  name: 'web_search',
  plugin: 'web-search',
  description: 'Busca na web (provedores da plataforma). Use quando precisar de dados atuais ou fatos fora do projeto.',
  needs: { query: text('Consulta de busca') },
  async run({ query }, { models, settings, signal }) {
    if (!query) throw new Error('query vazia.')
    const told = await models.post('/v1/search', JSON.stringify({ query }), signal)
    const said = await readText(told)
    if (told.statusCode !== 200) throw new Error(`busca web falhou: ${told.statusCode}`)
    const { answer, results }: Answer = JSON.parse(said)
    const found = results.slice(0, settings.plugins.config.maxResults)
    if (!found.length && !answer) return `Sem resultados para "${query}".`
    const pages = found.map(
      ({ title, url, content }, at) => `[${at + 1}] ${title || url}\n${content}\nFonte: ${url}\n\n`,
    )
    return beginning(`${answer ? `Resumo: ${answer}\n\n` : ''}${pages.join('')}`, LONGEST)
  },
})
