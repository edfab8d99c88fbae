import './dialog.css'
import { initFirebase } from '../account/hosted'
import { openDialog } from '../kernel/dialog'
import { bound, pickedFile } from '../kernel/fields'
import { fileToBase64 } from '../kernel/files'
import { icon, iconButton, spinner } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { smallerPicture } from '../kernel/picture'
import { state } from '../kernel/state'
import { newWork } from '../kernel/work'
import { askReports, type BugReport } from './report'

const failed = () => coopToast(t('Falha ao enviar o relatório. Tente de novo.'))
const signInFirst = () => coopToast(t('Entre na sua conta para enviar relatórios.'))

/** Sends a report to the people who run the platform. */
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

/** Opens "Reportar erro", with a text and perhaps a picture. */
export const bugAbrir = async () => {
  if (!state.currentUser || !(await initFirebase())) return signInFirst()
  const told = { msg: '', img: null as string | null }
  const work = newWork()
  /** The picture that is being scaled down. The report can't be sent before that is done. */
  let chosen: File | undefined

  const attach = async (event: Event) => {
    const file = pickedFile(event)
    if (!file) return
    chosen = file
    redraw()
    const picture = await smallerPicture(file, { side: 1280, quality: 0.82 }).then(fileToBase64, () => null)
    if (chosen !== file) return
    chosen = undefined
    told.img = picture
    if (!picture) failed()
    redraw()
  }
  const detach = () => {
    told.img = null
    redraw()
  }
  const submit = () => {
    const { msg, img } = told
    if (chosen) return
    if (!msg.trim() && !img) return coopToast(t('Escreva uma mensagem ou anexe uma imagem.'))
    return work.run(async () => {
      try {
        await send({ msg: msg.trim(), img })
        leave()
        coopToast(t('Enviado. Obrigado por ajudar a melhorar o Velmora.'))
      } catch (error) {
        console.warn('[bug-report] envio negado:', (error as Error).message)
        failed()
      }
    })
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
        ${bound(told, 'msg')}
      ></textarea>
      ${
        told.img
          ? html`<figure id="bugPreview">
              <img src=${told.img} alt="" />
              ${iconButton('x', t('Remover imagem'), detach)}
            </figure>`
          : ''
      }
    </form>`,
    footer: () => html`
      <label class="btn attach">
        ${icon('image-plus')}<span>Anexar imagem</span>
        <input id="bugFile" type="file" accept="image/*" @change=${attach} />
      </label>
      <button class="btn go" id="bugSendBtn" form="bugModal" ?disabled=${work.busy || !!chosen}>
        ${work.busy || chosen ? spinner() : icon('send')}<span>Enviar relatório</span>
      </button>`,
  })
}
