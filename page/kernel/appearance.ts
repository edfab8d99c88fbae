import { now } from './clock'
import { i18nLocale } from './language'
import { readLocal, writeLocal } from './local-storage'
import { redraw } from './markup'
import { deviceState, state } from './state'
import { storage } from './storage'

export const THEMES = [
  { id: 'padrao', label: 'Padrão', accent: '#7c6ff7' },
  { id: 'frosted', label: 'Vidro Frostado', accent: '#2aa7a0' },
  { id: 'deserto', label: 'Deserto', accent: '#c2703d' },
  { id: 'espaco', label: 'Espaço', accent: '#6a5cf0' },
  { id: 'campo', label: 'Campo', accent: '#4a9d5f' },
  { id: 'oceano', label: 'Oceano', accent: '#2f7fd6' },
]
export const FONTS = [
  { id: 'default', label: 'Padrão' },
  { id: 'serif', label: 'Serifada' },
  { id: 'mono', label: 'Código' },
]
export const SIZES = [
  { id: 'compact', label: 'Compacto' },
  { id: 'normal', label: 'Normal' },
  { id: 'large', label: 'Grande' },
  { id: 'extra', label: 'Extra' },
]

declare module './state' {
  interface State {
    /** The display settings of this device. Every theme can be light or dark. */
    look: { theme: string; font: string; size: string; dark: boolean }
  }
}

/** The root element's classes, stored for the first paint of the next start: public/early.js reads them. */
const CLASSES_KEY = 'velmora-ui-look'
const DARK_MODE_KEY = 'pendrel-theme'

const CHOICES = { theme: THEMES, font: FONTS, size: SIZES }
const DEFAULTS = { theme: 'padrao', font: 'default', size: 'normal' }
type Part = keyof typeof DEFAULTS

const validChoice = (part: Part, id = readLocal(`velmora-ui-${part}`)) =>
  CHOICES[part].some(choice => choice.id === id) ? id! : DEFAULTS[part]

deviceState({
  look: {
    theme: validChoice('theme'),
    font: validChoice('font'),
    size: validChoice('size'),
    dark: !!readLocal(CLASSES_KEY)?.includes('dark-mode'),
  },
})

/**
 * What everything on the screen depends on, as one text: language, display settings, and the beginning of the day, since times name
 * other days and follow the device's time zone. Whoever caches drawn content has to draw it again once this text has changed.
 */
export const displayKey = () => `${i18nLocale()} ${Object.values(state.look)} ${new Date(now()).setHours(0, 0, 0, 0)}`

/** Applies `state.look`, as classes of the root element. */
const apply = () => {
  const { theme, font, size, dark } = state.look
  const classes = [
    theme !== 'padrao' && `themed theme-${theme}`,
    font !== 'default' && `font-${font}`,
    size !== 'normal' && `fs-${size}`,
    dark && 'dark dark-mode',
  ].filter(Boolean)
  document.documentElement.className = classes.join(' ')
  writeLocal(CLASSES_KEY, document.documentElement.className)
  const accent = THEMES.find(one => one.id === theme)!.accent
  document.querySelector('meta[name=theme-color]')?.setAttribute('content', accent)
  redraw()
}

const chooser = (part: Part) => (id: string) => {
  state.look[part] = validChoice(part, id)
  writeLocal(`velmora-ui-${part}`, state.look[part])
  apply()
}
export const vxApplyTheme = chooser('theme')
export const vxApplyFont = chooser('font')
export const vxApplySize = chooser('size')
export const toggleTheme = () => {
  state.look.dark = !state.look.dark
  apply()
  // Without storage, the choice lasts until the page closes.
  storage.set(DARK_MODE_KEY, state.look.dark ? 'dark' : 'light').catch(() => {})
}

export const startAppearance = async () => {
  apply()
  const stored = await storage.get(DARK_MODE_KEY).catch(() => null)
  if (stored && (stored.value === 'dark') !== state.look.dark) {
    state.look.dark = stored.value === 'dark'
    apply()
  }
}
