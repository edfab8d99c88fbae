import { expect, test, vi } from 'vitest'
import ownRules from '../rules.json'
import type { Auth } from './expression'
import { newRequestChecks, type RequestedChange } from './requests'
import { parseRules } from './rules'
import { type Draft, MAP } from './tree'
import { isMap, parsePath, type Value, valueIn, withPart } from './value'

const ana: Auth = { uid: 'ana', token: { email: 'ana@example.com', admin: true } }

const tree: Value = {
  rooms: { r1: { host: 'ana', open: true, size: 3, members: { ana: true, bia: true } } },
  name: 'Olá Mundo',
}

const lookIn = (old: Value, next: Value | null) => async (side: 'old' | 'new', path: readonly string[]) => {
  const value = valueIn(side === 'old' ? old : next, path)
  return isMap(value) ? MAP : value
}

test('a write that no rule can allow is refused before any data is read', async () => {
  const read = vi.fn()
  const store = { read, below: read, anyBelow: read } as unknown as Draft
  const { change } = newRequestChecks(parseRules(ownRules), { of: () => 0, check: read }, Date.now)
  for (const [path, data] of [
    [[], { '.sv': { increment: 1 } }],
    [['users', 'bia'], 1],
    [['invites', 'X'], null],
  ] as RequestedChange[])
    await expect(change(ana, [[path, data]], 'a hash')(store, store)).rejects.toThrow('Permission denied')
  expect(read).not.toHaveBeenCalled()
})

test('evaluates rules as the hosted database does', async () => {
  const cases: [rule: string, holds: boolean, auth?: Auth][] = [
    ['auth.uid === "ana" && auth.token.admin === true', true],
    ['auth.uid === "ana" || data.child("open").val() == true', true, null],
    ['auth != null && auth.uid == data.child("host").val()', false, null],
    ['$room === "r1" && data.child("members").hasChild(auth.uid)', true],
    ['data.hasChildren(["host", "open"]) && data.hasChildren() && !data.hasChildren(["host", "x"])', true],
    ['data.parent().parent().child("name").isString()', true],
    ['root.child("rooms/" + $room + "/size").val() * 2 - 1 >= 5 % 6', true],
    ['data.child("size").isNumber() && !data.child("size").isBoolean() && data.getPriority() == null', true],
    ['data.child("size").val() > "2"', false],
    ['data.child("missing").val().length > 3 || true', false],
    ['"yes"', false],
    ['data.val() == data.val()', false],
    ['data.exists() ? now > 1000 : false', true],
    ['root.child("name").val().toLowerCase().replace("á", "a").beginsWith("ola ")', true],
    ['root.child("name").val().length == 9 && root.child("name").val().contains(\'Mun\')', true],
    ['root.child("name").val().matches(/^OLÁ\\s\\w+$/i) && !"a/b".matches(/^\\/$/)', true],
    ['auth.token["email"].endsWith("@example.com")', true],
    ['auth.constructor == null && auth.token.toString == null', true],
    ['-1 < 0 && !(1 === 2) && 1 + 2 * 3 == 7 && (1 + 2) * 3 == 9', true],
  ]
  for (const [rule, holds, auth = ana] of cases) {
    const rules = parseRules({ rules: { rooms: { $room: { '.read': rule } } } })
    const look = lookIn(tree, null)
    expect(await rules.mayRead(auth === null ? null : auth, ['rooms', 'r1', 'members'], 2000, look), rule).toBe(holds)
  }
})

test('new data has to pass all validation rules, and deleting needs to pass none', async () => {
  const rules = parseRules({
    rules: {
      messages: {
        '.write': true,
        $id: {
          '.validate': 'newData.hasChildren(["text", "by"])',
          text: { '.validate': 'newData.isString() && newData.val().length < 10' },
          by: { '.validate': 'newData.val() === auth.uid && (!data.exists() || data.val() === newData.val())' },
          $other: { '.validate': false },
        },
      },
      closed: { '.write': false, below: { '.write': true } },
    },
  })
  const old: Value = { messages: { m1: { text: 'oi', by: 'ana' } } }
  const cases: [writes: Record<string, Value | null>, allowed: boolean][] = [
    [{ 'messages/m2': { text: 'oi', by: 'ana' } }, true],
    [{ 'messages/m2': { text: 'oi' } }, false],
    [{ 'messages/m2/text': 'oi' }, false],
    [{ 'messages/m2/text': 'oi', 'messages/m2/by': 'ana' }, true],
    [{ messages: { m2: { text: 'oi', by: 'ana' }, m3: { text: 'oi', by: 'bia' } } }, false],
    [{ 'messages/m1/text': 'a very long text' }, false],
    [{ 'messages/m1/extra': 1 }, false],
    [{ 'messages/m1/by': null }, true],
    [{ messages: null }, true],
    [{ 'messages/m1/text': 'oi', 'closed/x': 1 }, false],
    [{ 'closed/below/x': 1 }, true],
    [{ closed: { below: 1 } }, false],
  ]
  for (const [writes, allowed] of cases) {
    const changes = Object.entries(writes).map(([path, value]) => ({ path: parsePath(path), value }))
    const next = changes.reduce<Value | null>((value, change) => withPart(value, change.path, change.value), old)
    expect(await rules.mayWrite(ana, changes, 0, lookIn(old, next)), JSON.stringify(writes)).toBe(allowed)
  }
})

test('a wrong rule is reported with its place', () => {
  const cases: [rules: unknown, report: RegExp][] = [
    [{ users: { $uid: { '.read': 'auth.uid = $uid' } } }, /rules\/users\/\$uid: \.read: .* at character 10/],
    [{ users: { '.read': 'auth.uid === $uid' } }, /unknown name "\$uid"/],
    [{ '.read': 'newData.exists()' }, /unknown name "newData"/],
    [{ '.write': 'newData.exist()' }, /unknown method "exist"/],
    [{ '.write': 'newData.child()' }, /number of values for "child"/],
    [{ '.write': 'root.child("a").val().matches(/(/)' }, /\.write/],
    [{ '.reed': true }, /"\.reed"/],
    [{ '.read': 1 }, /\.read must be/],
    [{ $a: {}, $b: {} }, /second wildcard/],
    [undefined, /an object expected/],
  ]
  for (const [rules, report] of cases) expect(() => parseRules({ rules }), JSON.stringify(rules)).toThrow(report)
})

test('no pattern can hang the service', async () => {
  const rules = parseRules({ rules: { '.read': '!root.child("name").val().matches(/^(a+)+$/)' } })
  expect(await rules.mayRead(null, [], 0, lookIn({ name: `${'a'.repeat(50_000)}!` }, null))).toBe(true)
})
