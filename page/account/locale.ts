import './locale.css'
import { countryChoices, I18N_LANGS, setLanguage } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'

/** Applies the language and country that are selected in a form. */
export const applyLocale = async (event: Event) => {
  const data = new FormData((event.target as HTMLSelectElement).form!)
  await setLanguage(String(data.get('lang')), String(data.get('country')))
}

/** Unlike with `option`, a redraw doesn't undo the person's choice while its translations are loading. */
const localeOption = ({ code, name }: { code: string; name: string }, chosen: string) =>
  html`<option value=${code} .selected=${code === chosen}>${name}</option>`

/** The choice of language and country, as part of a form. */
export const localeChoice = (choose: (event: Event) => void) => html`<fieldset class="locale">
  <legend>Idioma e região</legend>
  <select class="field" name="lang" aria-label="Idioma" @change=${choose}>
    ${I18N_LANGS.map(one => localeOption(one, state.i18nLang))}
  </select>
  <select class="field" name="country" aria-label="País" @change=${choose}>
    ${countryChoices().map(one => localeOption(one, state.i18nCountry))}
  </select>
</fieldset>`
