import type { Organisation } from '../../../common/console/organisations'
import { openDialog } from '../../kernel/dialog'
import { html } from '../../kernel/markup'
import { organisations } from './lists'

/** Organisations to choose from, the current one chosen. */
export const organisationOptions = (all: Organisation[], now: string | null) =>
  all.length
    ? all.map(({ orgId, name }) => html`<option value=${orgId} .selected=${orgId === now}>${name || orgId}</option>`)
    : organisations.value
      ? html`<option value="">(crie uma empresa primeiro)</option>`
      : html`<option value="">Carregando...</option>`

/** Asks for one of the organisations; undefined when the person leaves without an answer. */
export const pickOrganisation = (title: string, all: Organisation[], now: string | null) =>
  new Promise<string | undefined>(done => {
    let answer: string | undefined
    const leave = openDialog({
      title,
      look: 'asks',
      body: () => html`<form
        id="pickOrganisation"
        @submit=${(event: Event) => {
          event.preventDefault()
          answer = (event.currentTarget as HTMLFormElement).querySelector('select')!.value
          leave()
        }}
      >
        <select class="field" autofocus aria-label=${title}>${organisationOptions(all, now)}</select>
      </form>`,
      footer: () => html`
        <button class="btn" type="button" @click=${() => leave()}>Cancelar</button>
        <button class="btn go" form="pickOrganisation">Salvar</button>`,
      onClose: () => done(answer),
    })
  })
