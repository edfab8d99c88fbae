import { t } from '../../kernel/language'
import { state } from '../../kernel/state'
import { loadMembers } from './members'
import { membersView } from './members-view'
import { profiles } from './profiles'
import { seesPlatform } from './role'
import { tabWithParts } from './tab-with-parts'
import { type ConsolePart, consoleTabs, platformParts } from './tabs'

const peopleDescription = () =>
  seesPlatform()
    ? t('Todos os usuários da plataforma.')
    : t('Sua empresa. O suporte da plataforma aparece aqui e não pode ser removido.')

const people: ConsolePart = {
  name: 'usuarios',
  label: 'Usuários',
  icon: 'users',
  ...tabWithParts('peoplePart', {
    lista: {
      label: 'Lista de usuários',
      enter: loadMembers,
      view: bar => membersView(state.viewAs?.orgId ?? null, peopleDescription(), bar),
    },
    perfis: profiles,
  }),
}

// SuperAdmins have this as a part of "Plataforma".
consoleTabs.add({ ...people, order: 30, when: role => role !== 'superadmin' })
platformParts.add({ ...people, order: 50 })
