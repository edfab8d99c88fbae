import './documentation.css'
import fontCss from '@fontsource-variable/inter/index.css?inline'
import { keyed } from 'lit-html/directives/keyed.js'
import { readDocumentation } from '../../../common/console/platform'
import { fetchRoute, refusalText } from '../../account/call-service'
import { newSource } from '../../account/source'
import { previewFrame } from '../../chat/preview'
import { spinner } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { platformParts } from '../company/tabs'

/**
 * Prepares a page for the frame: as dark as the program, without scripts, and with links that open in new tabs. Browsers treat
 * what is put before the page's own `<html>` as a part of it.
 */
const preparePage = (page: string) =>
  `<!doctype html><html class="${state.look.dark ? 'dark' : ''}">
  <meta http-equiv="Content-Security-Policy" content="script-src 'none'">
  <style>${fontCss}</style>
  ${page.replace(/<a (?=href="https?:)/gi, '<a target="_blank" rel="noopener" ')}`

const documentation = newSource('documentation', async () => {
  const answer = await fetchRoute(readDocumentation, { lang: state.i18nLang }).catch(error => {
    throw new Error(t('Falha ao carregar documentação: ') + (error as Error).message)
  })
  if (answer.ok) return answer.text()
  const refusal = await answer.json().catch(() => null)
  throw new Error(t('Erro: ') + (refusalText(refusal) ?? answer.status))
})

platformParts.add({
  name: 'documentacao',
  label: 'Documentação',
  icon: 'book-open',
  order: 80,
  enter: documentation.load,
  view: () =>
    documentation.view(text => {
      const page = preparePage(text)
      // Once the page has loaded, it covers this line.
      return html`<div class="console-card documentation">
        <p class="row console-wait" aria-hidden="true">${spinner()} Carregando...</p>
        ${keyed(page, previewFrame(page, false))}
      </div>`
    }),
})
