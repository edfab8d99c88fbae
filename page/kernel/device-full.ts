import './device-full.css'
import { frame } from './frame'
import { icon, iconButton } from './icon'
import { t } from './language'
import { html, nothing, redraw } from './markup'
import { deviceState, state } from './state'

/** True once the person has closed the notice. It shows again after the next start. */
const moduleState = deviceState({ isFullnessKnown: false })

const dismiss = () => {
  moduleState.isFullnessKnown = true
  redraw()
}

/** Shows until there is room again. `storage` then moves to the database what it had to keep in local storage. */
const notice = () => {
  if (!state.isDeviceFull || moduleState.isFullnessKnown) return nothing
  return html`<aside class="over device-full" role="alert">
    ${icon('hard-drive')}
    <div class="grow">
      <strong>Este aparelho está sem espaço</strong>
      <p>
        Apague dele o que não usa mais, ou exclua aqui threads e arquivos, e deixe esta janela aberta até lá. Não limpe os dados do navegador: o que só existe neste aparelho se perderia.
      </p>
    </div>
    ${iconButton('x', t('Fechar'), dismiss)}
  </aside>`
}

frame.float.add({ name: 'full', order: 5, view: notice })
