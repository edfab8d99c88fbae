import { expect, test } from 'vitest'
import type { InviteEntry, MemberEntry } from '../../../common/console/people'
import { addressesIn } from './invite-panel'
import { filterMembers, type memberFilter } from './members'

const person = (uid: string, more: Partial<MemberEntry> = {}): MemberEntry => ({
  uid,
  name: '',
  email: '',
  role: 'member',
  orgId: null,
  disabled: false,
  usageToday: 0,
  grants: {},
  features: {},
  onboarded: true,
  toured: true,
  touredAt: null,
  nickname: null,
  onboard: null,
  ...more,
})
const code = (name: string, more: Partial<InviteEntry> = {}): InviteEntry => ({
  code: name,
  role: 'member',
  orgId: null,
  uses: 0,
  active: true,
  ...more,
})

const people = [
  person('ana', { name: 'Ana Prado', role: 'superadmin' }),
  person('rui', { name: 'Rui Melo', email: 'rui@mar.com', orgId: 'mar', role: 'orgadmin' }),
  person('eva', { email: 'eva@mar.com', orgId: 'mar', disabled: true }),
  person('leo', { name: 'Leo Mar' }),
]
const codes = [
  code('OPEN'),
  code('FOR-IVO', { email: 'ivo@mar.com', orgId: 'mar' }),
  code('USED', { email: 'rui@mar.com', orgId: 'mar', uses: 1 }),
  code('SECOND', { email: 'rui@mar.com', orgId: 'mar' }),
  code('GONE', { email: 'bia@mar.com', orgId: 'mar', active: false }),
]

test.each<[string, Partial<typeof memberFilter>, string | null, string[]]>([
  ['everybody, the pending invitations first', {}, null, ['FOR-IVO', 'ana', 'rui', 'eva', 'leo']],
  ['the people of an organisation, with the SuperAdmins', {}, 'mar', ['FOR-IVO', 'ana', 'rui', 'eva']],
  [
    'names, addresses and codes, in any case and with any accents',
    { termo: ' MÁR' },
    null,
    ['FOR-IVO', 'rui', 'eva', 'leo'],
  ],
  ['a code', { termo: 'for-' }, null, ['FOR-IVO']],
  ['a role', { papel: 'member' }, null, ['FOR-IVO', 'eva', 'leo']],
  ['active accounts and pending invitations', { status: 'ativo' }, null, ['FOR-IVO', 'ana', 'rui', 'leo']],
  ['disabled accounts', { status: 'desativado' }, null, ['eva']],
])('the list shows %s', (_, filter, orgId, expected) => {
  const shown = filterMembers(people, codes, { termo: '', papel: 'todos', status: 'todos', ...filter }, orgId)
  expect(shown.map(one => ('uid' in one ? one.uid : one.code))).toEqual(expected)
})

test('pasted addresses may be separated by commas, semicolons or line breaks', () => {
  expect(addressesIn(' Ana@Mar.com, rui@mar.com;\r\n\n eva@mar.com ,')).toEqual([
    'ana@mar.com',
    'rui@mar.com',
    'eva@mar.com',
  ])
})
