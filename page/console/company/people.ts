import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { accountState, state } from '../../kernel/state'
import { loadMembers } from './members'
import { membersView } from './members-view'
import { choiceBar } from './panel'
import { loadProfiles, profilesView } from './profiles'
import { seesPlatform } from './role'
import { type ConsolePart, consoleTabs, platformParts } from './tabs'

declare module '../../kernel/state' {
  interface State {
    /** Whether the people show or what their roles may use. */
    peoplePart: 'lista' | 'perfis'
  }
}
accountState(() => ({ peoplePart: 'lista' }))

const enter = () => (state.peoplePart === 'perfis' ? loadProfiles() : loadMembers())

const switcher = () =>
  choiceBar(
    [
      ['lista', t('Lista de usuários')],
      ['perfis', t('Perfis e cotas')],
    ],
    state.peoplePart,
    part => {
      state.peoplePart = part
      state.consolePanel = null
      void enter()
      redraw()
    },
  )

const whose = () =>
  seesPlatform()
    ? t('Todos os usuários da plataforma.')
    : t('Sua empresa. O suporte da plataforma aparece aqui e não pode ser removido.')

const people: ConsolePart = {
  name: 'usuarios',
  label: 'Usuários',
  icon: 'users',
  enter,
  view: () =>
    state.peoplePart === 'perfis'
      ? profilesView(switcher())
      : membersView(state.viewAs?.orgId ?? null, whose(), switcher()),
}

// Whoever runs the platform finds its people below "Plataforma".
consoleTabs.add({ ...people, order: 30, when: role => role !== 'superadmin' })
platformParts.add({ ...people, order: 50 })
