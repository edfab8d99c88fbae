import { edition, settings } from '../account/settings'
import { frame, isMobileLayout } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html, nothing, redraw } from '../kernel/markup'
import { deviceState, state } from '../kernel/state'

/** The address of the desktop program's installer; empty if none is offered. */
const moduleState = deviceState({ desktopUrl: '' })

/** Reads the address of the newest installer. */
const downloadBtnAtualizar = async (manifest: string) => {
  const address = new URL(manifest)
  address.searchParams.set('t', `${Date.now()}`)
  const response = await fetch(address, { cache: 'no-store' })
  const { url } = await response.json()
  if (!response.ok || !/^https?:/.test(url)) return
  moduleState.desktopUrl = url
  redraw()
}
if (settings.releases && !edition.isDesktop) void downloadBtnAtualizar(settings.releases).catch(() => {})

frame.corner.add({
  name: 'download-code',
  order: 5,
  view: () =>
    moduleState.desktopUrl && state.view === 'grid' && !isMobileLayout()
      ? html`<a class="btn" id="downloadCodeBtn" href=${moduleState.desktopUrl} target="_blank" rel="noreferrer">
          ${icon('download')}<span>Baixar Módulo Code</span>
        </a>`
      : nothing,
})
