import { openQuestion } from '../../kernel/dialog'
import { bound, option } from '../../kernel/fields'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { formButtons } from '../../kernel/work'
import { organisations, visibleOrganisations } from './lists'

/** The organisations as options of a `select`. */
export const organisationOptions = (selected: string | null) => {
  const all = visibleOrganisations()
  if (all.length) return all.map(({ orgId, name }) => option(selected, orgId, name))
  return html`<option value="">${organisations.value ? t('(crie uma empresa primeiro)') : t('Carregando...')}</option>`
}

/** Asks for one of the organisations. Null if the person cancels. */
export const pickOrganisation = (title: string, selected: string | null) => {
  const chosen = { orgId: selected }
  return openQuestion<string>(answer => ({
    title,
    look: 'asks',
    body: () => html`<form
        id="pickOrganisation"
        @submit=${(event: Event) => {
          answer((event.currentTarget as HTMLFormElement).querySelector('select')!.value)
        }}
      >
        <select class="field" autofocus aria-label=${title} ${bound(chosen, 'orgId')}>${organisationOptions(chosen.orgId)}</select>
      </form>`,
    footer: () => formButtons(answer, 'pickOrganisation'),
  }))
}
