import { edition, settings } from '../account/settings'
import { frame, isMobileLayout } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html, nothing, redraw } from '../kernel/markup'
import { deviceState, state } from '../kernel/state'

/** The address of the desktop program's installer; empty if none is offered. */
const own = deviceState({ desktopUrl: '' })

/** Reads the address of the newest installer. */
const downloadBtnAtualizar = async (manifest: string) => {
  const address = new URL(manifest)
  address.searchParams.set('t', `${Date.now()}`)
  const answer = await fetch(address, { cache: 'no-store' })
  const { url } = await answer.json()
  if (!answer.ok || !/^https?:/.test(url)) return
  own.desktopUrl = url
  redraw()
}
if (settings.releases && !edition.isDesktop) void downloadBtnAtualizar(settings.releases).catch(() => {})

frame.corner.add({
  name: 'download-code',
  order: 5,
  view: () =>
    own.desktopUrl && state.view === 'grid' && !isMobileLayout()
      ? html`<a class="btn" id="downloadCodeBtn" href=${own.desktopUrl} target="_blank" rel="noreferrer">
          ${icon('download')}<span>Baixar Módulo Code</span>
        </a>`
      : nothing,
})
