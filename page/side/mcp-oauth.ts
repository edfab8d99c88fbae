import '../kernel/all-icons'
import './mcp-oauth.css'
import { brand } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { i18nLoadPref, t } from '../kernel/language'
import { html, redraw, setRootView } from '../kernel/markup'
import { completeLogin } from '../mcp/servers/login'

/* The pop-up for signing in to a tool server. The program leads it to the provider's page, which redirects back here. */

/** True before the sign-in: the program has opened this window, but the provider's page hasn't loaded yet. */
const isWaiting = location.hash === '#login'

let problem = ''
let done = false

const box = (look: string, sign: unknown, title: unknown, text: unknown) => html`
  <i class=${look}>${sign}</i>
  <h1>${title}</h1>
  <p class="muted">${text}</p>`

const view = () => html`<main class="mcp-login">
  <section role="status">
    ${brand()}
    ${
      problem
        ? html`${box('bad', icon('x'), t('Não foi possível conectar'), problem)}
            <p class="faint">Se o provedor não liberar CORS para o navegador, cole um Bearer token no painel MCP (botão "Token").</p>`
        : done
          ? box('good', icon('check'), t('Velmora conectado'), t('Pode fechar esta aba e voltar ao app.'))
          : box(
              '',
              icon('loader', 'ic-spin'),
              t('Conectando…'),
              isWaiting ? t('abrindo o login do provedor') : t('trocando o código pelo token do provedor'),
            )
    }
  </section>
</main>`

const start = async () => {
  await i18nLoadPref()
  document.title = t('Velmora — conexão MCP')
  setRootView(view)
  if (isWaiting) return
  try {
    await completeLogin(new URLSearchParams(location.search))
    done = true
  } catch (error) {
    problem = (error as Error).message || t('erro inesperado na conexão')
  }
  redraw()
}

void start()
