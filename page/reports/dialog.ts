import './dialog.css'
import { initFirebase } from '../account/hosted'
import { openDialog } from '../kernel/dialog'
import { fileToBase64 } from '../kernel/files'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { smallerPicture } from '../kernel/picture'
import { state } from '../kernel/state'
import { askReports, type BugReport } from './report'

const failed = () => coopToast(t('Falha ao enviar o relatório. Tente de novo.'))
const signInFirst = () => coopToast(t('Entre na sua conta para enviar relatórios.'))

/** Puts a report where those who run the platform find it. */
const send = (told: Pick<BugReport, 'msg' | 'img'>) => {
  const { userId, email } = state.currentUser!
  const report: BugReport = {
    ...told,
    uid: String(userId),
    email: email ?? '',
    lang: state.i18nLang,
    ua: navigator.userAgent.slice(0, 1000),
    ts: Date.now(),
    status: 'aberto',
  }
  return askReports('POST', { body: report })
}

/** "Reportar erro": what happened, in words, with a picture that the person chooses. */
export const bugAbrir = async () => {
  if (!state.currentUser || !(await initFirebase())) return signInFirst()
  let msg = ''
  let img: string | null = null
  let isSending = false
  /** The picture that is being made smaller. The report waits for it. */
  let chosen: File | undefined

  const attach = async (event: Event) => {
    const input = event.target as HTMLInputElement
    const file = input.files?.[0]
    // The same file can be picked again.
    input.value = ''
    if (!file) return
    chosen = file
    redraw()
    const picture = await smallerPicture(file, { side: 1280, quality: 0.82 }).then(fileToBase64, () => null)
    if (chosen !== file) return
    chosen = undefined
    img = picture
    if (!img) failed()
    redraw()
  }
  const detach = () => {
    img = null
    redraw()
  }
  const submit = async () => {
    if (isSending || chosen) return
    if (!msg.trim() && !img) return coopToast(t('Escreva uma mensagem ou anexe uma imagem.'))
    isSending = true
    redraw()
    try {
      await send({ msg: msg.trim(), img })
      leave()
      coopToast(t('Enviado. Obrigado por ajudar a melhorar o Velmora.'))
    } catch (error) {
      console.warn('[bug-report] envio negado:', (error as Error).message)
      failed()
    }
    isSending = false
    redraw()
  }

  const leave = openDialog({
    title: t('Reportar erro'),
    look: 'bug-dialog',
    body: () => html`<form id="bugModal" @submit=${submit}>
      <p class="muted">Descreva o que aconteceu e anexe um print, se ajudar. O relatório vai direto para o painel do SuperAdmin.</p>
      <textarea
        class="field"
        id="bugMsg"
        rows="5"
        maxlength="5000"
        autofocus
        placeholder="Descreva o erro (onde estava, o que fez, o que esperava)..."
        aria-label=${t('Reportar erro')}
        @input=${(event: Event) => {
          msg = (event.target as HTMLTextAreaElement).value
        }}
      ></textarea>
      ${
        img
          ? html`<figure id="bugPreview">
              <img src=${img} alt="" />
              <button class="icon" type="button" title="Remover imagem" aria-label="Remover imagem" @click=${detach}>${icon('x')}</button>
            </figure>`
          : ''
      }
    </form>`,
    footer: () => html`
      <label class="btn attach">
        ${icon('image-plus')}<span>Anexar imagem</span>
        <input id="bugFile" type="file" accept="image/*" @change=${attach} />
      </label>
      <button class="btn go" id="bugSendBtn" form="bugModal" ?disabled=${isSending || !!chosen}>
        ${icon(isSending || chosen ? 'loader-circle' : 'send', isSending || chosen ? 'ic-spin' : '')}<span>Enviar relatório</span>
      </button>`,
  })
}
