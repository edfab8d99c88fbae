import { announce } from '../kernel/announce'
import './update.css'
import { isNewer } from '../../common/version'
import { edition } from '../account/settings'
import { frame } from '../kernel/frame'
import { iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { readLocal, writeLocal } from '../kernel/local-storage'
import { html, nothing, redraw } from '../kernel/markup'
import { deviceState } from '../kernel/state'

/** A newer version of the program, if there is one and the person hasn't closed its notice. */
const moduleState = deviceState({ desktopUpdate: null as { version: string; url: string } | null })

/** The version whose notice was closed. */
const DISMISSED_KEY = 'vx-update-dismissed'

const [FIRST_CHECK_MS, CHECK_PERIOD_MS] = [2500, 6 * 60 * 60 * 1000]

const desktopUpdateChecar = async () => {
  const update = await window.velmoraDesktop?.checkUpdate?.().catch(() => null)
  // A notice that is already there stays until the person closes it.
  if (!update?.tem || moduleState.desktopUpdate) return
  const dismissed = readLocal(DISMISSED_KEY)
  if (dismissed && !isNewer(update.versao, dismissed)) return
  moduleState.desktopUpdate = { version: update.versao, url: update.url || edition.web }
  announce(`${t('Nova versão do Velmora disponível')} — ${update.versao}`)
  redraw()
}

const dismiss = () => {
  writeLocal(DISMISSED_KEY, moduleState.desktopUpdate!.version)
  moduleState.desktopUpdate = null
  redraw()
}

const banner = () => {
  if (!moduleState.desktopUpdate) return nothing
  const { version, url } = moduleState.desktopUpdate
  return html`<aside class="row" id="desktopUpdateBar">
    <p><b>Nova versão do Velmora disponível</b> — ${t('Versão')} ${version}</p>
    <a class="btn go small" href=${url} target="_blank" rel="noopener">Baixar atualização</a>
    ${iconButton('x', t('Fechar'), dismiss)}
  </aside>`
}

if (edition.isDesktop) {
  frame.float.add({ name: 'update', order: 10, view: banner })
  setTimeout(desktopUpdateChecar, FIRST_CHECK_MS)
  setInterval(desktopUpdateChecar, CHECK_PERIOD_MS)
}
