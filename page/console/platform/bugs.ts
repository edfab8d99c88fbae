import './bugs.css'
import { newSource } from '../../account/source'
import { askConfirmation, openDialog } from '../../kernel/dialog'
import { icon, rowAction, wordButton } from '../../kernel/icon'
import { fmtDateTime, t } from '../../kernel/language'
import { whenNear } from '../../kernel/long-lists'
import { html, redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/toast'
import { platformParts } from '../company/tabs'
import { type Bug, readBugs, readPicture, removeBug, writeStatus } from './bug-reports'

const bugs = newSource('bugs', readBugs)

const bugVerImagem = (img: string) => {
  const close = openDialog({
    title: t('Imagem do relatório'),
    look: 'bug-lightbox',
    body: () => html`<img src=${img} alt="" @click=${() => close()} />`,
  })
}

const picture = (id: string) => {
  const { value: img, failure, load, loadOnce } = newSource(`bug/${id}`, () => readPicture(id))
  loadOnce()
  if (img) return html`<button title="Ver imagem" @click=${() => bugVerImagem(img)}><img src=${img} alt="" /></button>`
  return failure ? wordButton(t('Tentar novamente'), load, 'small quiet') : ''
}

/** Waits for a change to a report, then loads all reports again. If the change fails, runs `undo`. */
const change = async (work: Promise<unknown>, undo = () => {}) => {
  try {
    await work
  } catch {
    undo()
    redraw()
    return coopToast(t('Não deu para mudar o relatório. Tente de novo.'))
  }
  await bugs.load()
}

const toggleStatus = async (bug: Bug) => {
  const { id, status: before } = bug
  bug.status = before === 'aberto' ? 'resolvido' : 'aberto'
  redraw()
  await change(writeStatus(id, bug.status), () => Object.assign(bug, { status: before }))
}

const remove = async ({ id }: Bug) => {
  if (await askConfirmation(t('Excluir este relatório de erro?'), t('Excluir'), true)) await change(removeBug(id))
}

const card = (bug: Bug) => {
  const { id, email, uid, msg, lang, ua, ts, status } = bug
  const who = email || uid || '—'
  const isOpen = status === 'aberto'
  return html`<li class="console-card ${isOpen ? '' : 'settled'}">
    <div class="row bug-head">
      <strong class="cut">${who}</strong>
      <span class="chip ${isOpen ? 'open' : ''}">${isOpen ? t('Aberto') : t('Resolvido')}</span>
      <small>${ts ? fmtDateTime(ts) : '—'}${lang ? ` · ${lang.toUpperCase()}` : ''}</small>
      ${rowAction(isOpen ? 'check' : 'rotate-ccw', isOpen ? t('Resolver') : t('Reabrir'), who, () => toggleStatus(bug))}
      ${rowAction('trash-2', t('Excluir'), who, () => remove(bug), 'ends')}
    </div>
    <div class="bug-told">
      ${msg ? html`<p>${msg}</p>` : ''} ${ua ? html`<small>${ua}</small>` : ''}
    </div>
    <div class="bug-shot" ${whenNear(() => picture(id), false)}></div>
  </li>`
}

platformParts.add({
  name: 'bugs',
  label: 'Bugs',
  icon: 'bug',
  order: 70,
  enter: bugs.load,
  view: () => html`<div class="bugs">
    ${bugs.view(
      all => html`
        <header class="row console-head">
          <h2>Bugs reportados</h2>
          <span class="muted">${all.length} · ${all.filter(({ status }) => status === 'aberto').length} ${t('Aberto').toLowerCase()}</span>
          <p>Relatórios enviados pelo botão flutuante "Reportar um erro" do app.</p>
        </header>
        ${all.length ? html`<ul>${all.map(card)}</ul>` : html`<p class="console-card empty bugs-none">${icon('bug')}Nenhum relatório ainda.</p>`}`,
    )}
  </div>`,
})
