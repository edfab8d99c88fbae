import './appearance.css'
import { FONTS, SIZES, THEMES, toggleTheme, vxApplyFont, vxApplySize, vxApplyTheme } from '../kernel/appearance'
import { choiceBar } from '../kernel/choices'
import { frame, isPhone } from '../kernel/frame'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { screens } from '../kernel/screen'
import { state } from '../kernel/state'
import { settingsTabs } from './dialog'

const named = (choices: typeof FONTS) => Object.fromEntries(choices.map(({ id, label }) => [id, t(label)]))

settingsTabs.add({
  name: 'aparencia',
  label: 'Aparência',
  order: 80,
  icon: 'palette',
  view: () => html`
    <h3>Tema</h3>
    <div class="themes" id="themeGrid">
      ${THEMES.map(
        theme => html`<button
          class="row soft theme ${theme.id === state.look.theme ? 'active' : ''}"
          aria-pressed=${theme.id === state.look.theme}
          @click=${() => vxApplyTheme(theme.id)}
        >
          <i class="swatch ${theme.id === 'padrao' ? '' : `theme-${theme.id}`}" style="--swatch: ${theme.accent}"></i>${t(theme.label)}
        </button>`,
      )}
    </div>
    <h3>Fonte</h3>
    ${choiceBar(named(FONTS), state.look.font, vxApplyFont)}
    <h3>Tamanho</h3>
    ${choiceBar(named(SIZES), state.look.size, vxApplySize)}`,
})

const darkIcon = () => (state.look.dark ? 'sun' : 'moon')

frame.corner.add({
  name: 'dark',
  order: 50,
  view: () =>
    isPhone() && !screens.get(state.view)?.side
      ? nothing
      : iconButton(darkIcon(), t('Alternar claro/escuro'), toggleTheme, { look: 'theme-button' }),
})

// Phones have no space for the button beside the search, except on screens with a sidebar of their own, which have no search.
frame.sideFoot.add({
  name: 'dark',
  order: -5,
  view: () =>
    isPhone()
      ? html`<button class="nav" @click=${toggleTheme}>${icon(darkIcon())}<span class="cut">Alternar claro/escuro</span></button>`
      : nothing,
})
