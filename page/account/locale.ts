import './locale.css'
import { option } from '../kernel/fields'
import { countryChoices, I18N_LANGS, setLanguage } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'

/** Applies what the two selects of a form show. */
export const applyLocale = async (event: Event) => {
  const data = new FormData((event.target as HTMLSelectElement).form!)
  await setLanguage(String(data.get('lang')), String(data.get('country')))
}

/** The choice of language and country, as part of a form. */
export const localeChoice = (choose: (event: Event) => void) => html`<fieldset class="locale">
  <legend>Idioma e região</legend>
  <select class="field" name="lang" aria-label="Idioma" @change=${choose}>
    ${I18N_LANGS.map(one => option(state.i18nLang, one.code, one.name))}
  </select>
  <select class="field" name="country" aria-label="País" @change=${choose}>
    ${countryChoices().map(one => option(state.i18nCountry, one.code, one.name))}
  </select>
</fieldset>`
