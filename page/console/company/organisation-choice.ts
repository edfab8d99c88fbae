import type { Organisation } from '../../../common/console/organisations'
import { openQuestion } from '../../kernel/dialog'
import { bound, option } from '../../kernel/fields'
import { html } from '../../kernel/markup'
import { formButtons } from '../../kernel/work'
import { organisations } from './lists'

/** Organisations to choose from, the current one chosen. */
export const organisationOptions = (all: Organisation[], now: string | null) =>
  all.length
    ? all.map(({ orgId, name }) => option(now, orgId, name || orgId))
    : organisations.value
      ? html`<option value="">(crie uma empresa primeiro)</option>`
      : html`<option value="">Carregando...</option>`

/** Asks for one of the organisations; null when the person leaves without an answer. */
export const pickOrganisation = (title: string, all: Organisation[], now: string | null) => {
  const chosen = { orgId: now }
  return openQuestion<string>(answer => ({
    title,
    look: 'asks',
    body: () => html`<form
        id="pickOrganisation"
        @submit=${(event: Event) => {
          answer((event.currentTarget as HTMLFormElement).querySelector('select')!.value)
        }}
      >
        <select class="field" autofocus aria-label=${title} ${bound(chosen, 'orgId')}>${organisationOptions(all, chosen.orgId)}</select>
      </form>`,
    footer: () => formButtons(answer, 'pickOrganisation'),
  }))
}
