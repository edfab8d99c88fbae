import './documentation.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { readDocumentation } from '../../common/console/platform'
import { fetchRoute, refusalText } from '../account/ask'
import { previewFrame } from '../chat/preview'
import { newSource } from '../console/source'
import { platformParts } from '../console/tabs'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'

/** The page as it may show in a frame: no script runs in it, and what it links to opens in a tab of its own. */
const framed = (text: string) => {
  const page = new DOMParser().parseFromString(text, 'text/html')
  const policy = page.createElement('meta')
  policy.httpEquiv = 'Content-Security-Policy'
  policy.content = "script-src 'none'"
  page.head.prepend(policy)
  for (const link of page.querySelectorAll<HTMLAnchorElement>('a[href^="http" i]')) {
    link.target = '_blank'
    link.rel = 'noopener'
  }
  page.documentElement.classList.toggle('dark', state.look.dark)
  return `<!doctype html>${page.documentElement.outerHTML}`
}

const documentation = newSource('documentation', async () => {
  const answer = await fetchRoute(readDocumentation, { lang: state.i18nLang })
  if (answer.ok) return framed(await answer.text())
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
    documentation.view(
      page => html`<div class="console-card documentation">${keyed(page, previewFrame(page, false))}</div>`,
    ),
})
