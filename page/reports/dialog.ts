import './dialog.css'
import { initFirebase } from '../account/firebase'
import { openDialog } from '../kernel/dialog'
import { bound, pickedFile } from '../kernel/fields'
import { fileToBase64 } from '../kernel/files'
import { icon, iconButton, spinner } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { smallerPicture } from '../kernel/picture'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { newTaskRunner } from '../kernel/work'
import { askReports, type BugReport } from './report'

const tellSendFailure = () => coopToast(t('Falha ao enviar o relatório. Tente de novo.'))
const signInFirst = () => coopToast(t('Entre na sua conta para enviar relatórios.'))

/** Sends a report to the people who run the platform. */
const send = (content: Pick<BugReport, 'msg' | 'img'>) => {
  const { userId, email } = state.currentUser!
  const report: BugReport = {
    ...content,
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
  const content = { msg: '', img: null as string | null }
  const work = newTaskRunner()
  /** The picture that is being scaled down. The report can't be sent before that is done. */
  let pendingFile: File | undefined

  const attach = async (event: Event) => {
    const file = pickedFile(event)
    if (!file) return
    pendingFile = file
    redraw()
    const picture = await smallerPicture(file, { side: 1280, quality: 0.82 }).then(fileToBase64, () => null)
    if (pendingFile !== file) return
    pendingFile = undefined
    content.img = picture
    if (!picture) tellSendFailure()
    redraw()
  }
  const detach = () => {
    content.img = null
    redraw()
  }
  const submit = () => {
    const { msg, img } = content
    if (pendingFile) return
    if (!msg.trim() && !img) return coopToast(t('Escreva uma mensagem ou anexe uma imagem.'))
    return work.run(async () => {
      try {
        await send({ msg: msg.trim(), img })
        close()
        coopToast(t('Enviado. Obrigado por ajudar a melhorar o Velmora.'))
      } catch (error) {
        console.warn('[bug-report] envio negado:', (error as Error).message)
        tellSendFailure()
      }
    })
  }

  const close = openDialog({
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
        ${bound(content, 'msg')}
      ></textarea>
      ${
        content.img
          ? html`<figure id="bugPreview">
              <img src=${content.img} alt="" />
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
      <button class="btn go" id="bugSendBtn" form="bugModal" ?disabled=${work.busy || !!pendingFile}>
        ${work.busy || pendingFile ? spinner() : icon('send')}<span>Enviar relatório</span>
      </button>`,
  })
}
