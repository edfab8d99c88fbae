import './dialog.css'
import { linkEndWarning } from '../chat/kind-chooser'
import { askConfirmation, openDialog, showAlert } from '../kernel/dialog'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { services } from '../kernel/services'
import { coopToast } from '../kernel/toast'
import { newTaskRunner } from '../kernel/work'
import { isVault, type Thread } from '../threads/thread'
import { copyField } from './copy-field'
import { mayNotPublish, publicThreadLink, publicThreadPublish, publicThreadUnpublish } from './links'
import { isPublic } from './public-messages'

/** Why a thread can't be published. */
const refusal = (thread: Thread) =>
  isVault(thread)
    ? t('Threads em Modo Cofre não podem ter link público:\no conteúdo delas nunca sai deste aparelho.')
    : t('Este é um ramo privado.\n\nPara publicar, use a thread de origem, que é Sincronizada.')

/** Says if readers also get what was written outside of the thread's room: its mark, "Só você", promises the opposite. */
const ownMessagesNote = (thread: Thread) => {
  const own = thread.messages.filter(message => isPublic(message) && services.coop?.isUnshared(thread, message))
  const text = t('Ao publicar, vão também as mensagens marcadas "Só você": {n}.', { n: own.length })
  return own.length ? html`<p><strong>${text}</strong></p>` : ''
}

const hasPictures = ({ messages }: Thread) =>
  messages.some(({ inactive, genImageUrl, imageRefs }) => !inactive && (genImageUrl || imageRefs?.length))

/** Lets the person publish a thread, update the published copy, and end the link. */
export const openPublicThreadModal = (thread: Thread) => {
  // A link that the thread had before can still be ended.
  if (mayNotPublish(thread) && !thread.publicToken) return void showAlert(refusal(thread))
  const work = newTaskRunner()
  const runTask = (task: () => Promise<unknown>, done: string) =>
    work.run(async () => {
      await task()
      coopToast(done)
    })
  const publish = () =>
    runTask(
      () => publicThreadPublish(thread),
      thread.publicToken ? t('Link público atualizado.') : t('Link público ativado.'),
    )
  const turnOff = async () => {
    const question = `${t('Encerrar o link público?')}\n\n${linkEndWarning()}`
    if (!(await askConfirmation(question, t('Encerrar link'), true))) return
    await runTask(() => publicThreadUnpublish(thread), t('Link público desativado.'))
    if (!thread.publicToken) close()
  }

  const aboutPictures = () =>
    hasPictures(thread) ? html`<p>As imagens não aparecem no link. Para enviá-las, use "Salvar HTML".</p>` : ''

  const published = (token: string) => html`
    <p>Esta thread está pública (somente leitura). Quem tiver o link vê o conteúdo — sem precisar de conta.</p>
    ${aboutPictures()}
    ${copyField('pubThLink', publicThreadLink(token), { label: t('Link público'), look: 'go' })}
    ${mayNotPublish(thread) ? '' : ownMessagesNote(thread)}
    <div class="wraps">
      ${
        mayNotPublish(thread)
          ? ''
          : html`<button class="btn grow" ?disabled=${work.busy} @click=${publish}>${icon('refresh-cw')}<span>Atualizar conteúdo</span></button>`
      }
      <button class="btn grow off" ?disabled=${work.busy} @click=${turnOff}>${icon('link-2-off')}<span>Desativar link</span></button>
    </div>`

  const unpublished = () => html`
    <p>Ative para gerar um link que qualquer pessoa pode abrir, somente leitura, sem criar conta.</p>
    <p><strong>O conteúdo sai do ambiente privado: qualquer pessoa com o link poderá ler.</strong></p>
    ${ownMessagesNote(thread)}
    <p>O link mostra o conteúdo de agora (snapshot). Você pode atualizar ou desativar quando quiser.</p>
    ${aboutPictures()}
    <button class="btn go" ?disabled=${work.busy} @click=${publish}>${icon('globe')}<span>Ativar link público</span></button>`

  const close = openDialog({
    title: t('Link público da thread'),
    look: 'publishing',
    body: () => html`${thread.publicToken ? published(thread.publicToken) : unpublished()}
      ${work.status?.text ? html`<p class="says-bad" role="alert">${work.status.text}</p>` : ''}`,
    footer: () => html`<button class="btn" @click=${() => close()}>Fechar</button>`,
  })
}
