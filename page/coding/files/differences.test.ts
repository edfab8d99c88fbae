import { history, undo } from '@codemirror/commands'
import { EditorState, Transaction } from '@codemirror/state'
import { expect, test } from 'vitest'
import { differences } from './differences'

const FILE = 'import a\n\num\ndois\ntrês\n\nexport a'

test.each<[string, change: [old: string, now: string], newerFile: string, undone: string]>([
  ['a deleted line', ['dois\n', ''], 'import b\n\num\ntrês\n\nexport b', 'import b\n\num\ndois\ntrês\n\nexport b'],
  ['a typed line', ['três', 'nota\ntrês'], '\num\ndois\nnota\ntrês\n\nfim\n', '\num\ndois\ntrês\n\nfim\n'],
  ['a typed word', ['dois', 'dois e meio'], 'zero\r\num\ndois e meio\nfim\r\n', 'zero\r\num\ndois\nfim\r\n'],
])('undo takes back %s, and nothing else, after the file was changed elsewhere', (_, [old, now], newerFile, undone) => {
  let state = EditorState.create({ doc: FILE, extensions: history() })
  const from = FILE.indexOf(old)
  state = state.update({ changes: { from, to: from + old.length, insert: now } }).state
  const changes = differences(`${state.doc}`, newerFile)
  state = state.update({ changes, annotations: Transaction.addToHistory.of(false) }).state
  expect(`${state.doc}`).toBe(newerFile)
  undo({ state, dispatch: transaction => (state = transaction.state) })
  expect(`${state.doc}`).toBe(undone)
})

test('files with thousands of changed lines are replaced as a whole', () => {
  const [old, now] = ['a', 'b'].map(letter => Array.from({ length: 30_000 }, (_, n) => `${letter}${n}`).join('\n'))
  const state = EditorState.create({ doc: old })
  expect(`${state.update({ changes: differences(old, now) }).state.doc}`).toBe(now)
})
