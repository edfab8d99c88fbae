import '../kernel/all-icons'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { type PublicThreadSnapshot, readPublicThread } from '../../common/publishing'
import { conversationRow } from '../exporting/rows'
import { i18nLoadPref, t } from '../kernel/language'
import { draw, html, nothing } from '../kernel/markup'
import { formatDate } from '../threads/thread'

/* A published thread, for anybody who has its link. The program itself doesn't start here. */

const root = document.getElementById('vxPubRoot')!

/** Texts that aren't translated, since readers of any language know them. */
const FIXED = { theme: 'Theme', made: 'Made with Velmora · ' }

const show = (title: string, view: unknown) => {
  document.title = `${title} · Velmora`
  root.replaceChildren()
  draw(root, view)
}

const notFound = () =>
  show(
    t('Link inválido ou desativado'),
    html`<p class="vx-notice"><b>Link inválido ou desativado</b>O dono da thread pode ter desativado o link público. Peça um link novo.<a href="/" target="_blank" rel="noopener">Velmora</a></p>`,
  )

const switchTheme = () => {
  const { dataset } = document.documentElement
  const isDark = dataset.theme ? dataset.theme === 'dark' : matchMedia('(prefers-color-scheme: dark)').matches
  dataset.theme = isDark ? 'light' : 'dark'
}

const thread = ({ token, title, desc, updatedAt, messages }: PublicThreadSnapshot) => html`
  <header class="vx-bar">
    <span class="vx-bar-name"><span>Vel</span><span>mora</span></span>
    <span class="vx-bar-tag">#${token.slice(0, 8)}</span>
    <span class="vx-bar-actions">
      <button class="vx-theme" id="vxTema" title=${FIXED.theme} aria-label=${FIXED.theme} @click=${switchTheme}>◐</button>
    </span>
  </header>
  <main class="vx-wrap">
    <section class="vx-head">
      <h1>${title}</h1>
      ${desc ? html`<p class="vx-desc">${desc}</p>` : nothing}
      <div class="vx-chips">
        <span class="vx-chip">Somente leitura</span>
        <span class="vx-chip vx-chip-plain">${t('Mensagens')}: ${messages.length}</span>
        ${updatedAt ? html`<span class="vx-chip vx-chip-plain">${formatDate(updatedAt)}</span>` : nothing}
      </div>
      <span class="vx-readonly">thread pública</span>
    </section>
    <section class="vx-chat">${unsafeHTML(messages.map(message => conversationRow({ ...message, coopName: t('Autor') })).join(''))}</section>
    <footer class="vx-made">
      ${FIXED.made}<a href="/" target="_blank" rel="noopener">Criar minha conta gratuita</a>
    </footer>
  </main>`

const start = async () => {
  const token = location.pathname.match(/\/t\/([A-Za-z\d]+)/)?.[1] ?? new URLSearchParams(location.search).get('token')
  await i18nLoadPref()
  if (!token) return notFound()
  try {
    const response = await fetch(readPublicThread.path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ token }),
    })
    const snapshot = await response.json()
    if (!response.ok || !snapshot.token) return notFound()
    show(snapshot.title || 'Thread', thread(snapshot))
  } catch {
    notFound()
  }
}

void start()
