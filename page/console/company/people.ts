import { t } from '../../kernel/language'
import { state } from '../../kernel/state'
import { loadMembers } from './members'
import { membersView } from './members-view'
import { inParts } from './parts'
import { profiles } from './profiles'
import { seesPlatform } from './role'
import { type ConsolePart, consoleTabs, platformParts } from './tabs'

const whose = () =>
  seesPlatform()
    ? t('Todos os usuários da plataforma.')
    : t('Sua empresa. O suporte da plataforma aparece aqui e não pode ser removido.')

const people: ConsolePart = {
  name: 'usuarios',
  label: 'Usuários',
  icon: 'users',
  ...inParts('peoplePart', {
    lista: {
      label: 'Lista de usuários',
      enter: loadMembers,
      view: bar => membersView(state.viewAs?.orgId ?? null, whose(), bar),
    },
    perfis: profiles,
  }),
}

// SuperAdmins have this as a part of "Plataforma".
consoleTabs.add({ ...people, order: 30, when: role => role !== 'superadmin' })
platformParts.add({ ...people, order: 50 })
