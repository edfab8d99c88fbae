import { expect, test } from 'vitest'
import { noteChanges } from './changes'
import { mergeThreads, overwriteThread } from './merge'
import type { ChatMessage } from './message'
import { type Thread, wholeThread } from './thread'

const message = (mid: string, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  mid,
  role: mid.startsWith('q') ? 'user' : 'ai',
  content: mid,
  ts: Number(mid.slice(1)),
  ...fields,
})

/** "q1 a2 q3" is a prompt, its answer and another prompt; the numbers are their times. */
const threadOf = (mids: string, fields: Partial<Thread> = {}) =>
  wholeThread({
    id: 1,
    updatedTs: 100,
    messages: mids
      .split(' ')
      .filter(Boolean)
      .map(mid => message(mid)),
    ...fields,
  })

const midsOf = (thread: Thread) => thread.messages.map(({ mid }) => mid).join(' ')

test.each([
  ['both wrote after the same reply', 'q1 a2 q3 a4', 'q1 a2 q5 a6', 'q1 a2 q3 a4 q5 a6'],
  ['exchanges stay whole, the earlier one first', 'q1 q4 a7', 'q1 q3 a9', 'q1 q3 a9 q4 a7'],
  ['an answer stays with its prompt', 'q1 a9', 'q1 q3 a4', 'q1 a9 q3 a4'],
  ['one is older', 'q1', 'q1 a2 q3', 'q1 a2 q3'],
  ['something stood between', 'q1 a2 q3 a4 q5', 'q1 q5', 'q1 a2 q3 a4 q5'],
  ['nothing in common', 'q2', 'q1 a3', 'q1 a3 q2'],
])('%s: no message is lost', (_, mine, theirs, joined) => {
  expect(midsOf(mergeThreads(threadOf(mine), threadOf(theirs)))).toBe(joined)
  expect(midsOf(mergeThreads(threadOf(theirs), threadOf(mine)))).toBe(joined)
})

test('messages from a device with a wrong clock keep their order when one between them was deleted', () => {
  const theirs = threadOf('q1 a2 q9 a9 q5 a6', { removed: { q3: 10 } })
  expect(midsOf(mergeThreads(threadOf('q1 a2 q3'), theirs))).toBe('q1 a2 q9 a9 q5 a6')
})

test('a message is removed only if `removed` names it, and stays if it was changed later', () => {
  const mine = threadOf('q1 q5', { removed: { a2: 10, a4: 10 } })
  const theirs = threadOf('q1 a2 a4 q5')
  theirs.messages[2].changedTs = 11
  expect(midsOf(mergeThreads(mine, theirs))).toBe('q1 a4 q5')
})

test('the later version of a message wins, but a reply that is being written is never replaced', () => {
  const mine = threadOf('q1 a2 a3')
  mine.messages[0] = message('q1', { content: 'new', changedTs: 9 })
  mine.messages[2] = message('a3', { content: 'half', isStreaming: true })
  const theirs = threadOf('q1 a2 a3')
  theirs.messages[1] = message('a2', { inactive: true, inactiveTs: 9 })
  theirs.messages[2] = message('a3', { content: 'Interrupted', changedTs: 9 })
  const joined = mergeThreads(mine, theirs, {})
  expect(joined.messages).toMatchObject([{ content: 'new' }, { inactive: true }, { content: 'half' }])
  expect(joined.unsent?.messages).toEqual(['q1', 'a3'])
})

test('a `syncId` that another window has just given is kept, with its `bornId`', () => {
  const joined = mergeThreads(threadOf('q1 a2', { updatedTs: 200 }), threadOf('q1', { syncId: 'name', bornId: 1 }))
  expect(joined).toMatchObject({ syncId: 'name', bornId: 1 })
})

test('hiding an old answer on another device does not undo the new one', () => {
  const before = threadOf('q1 a2', { sentTs: 1 })
  const [mine, theirs] = [structuredClone(before), structuredClone(before)]
  mine.messages[1].content = 'new'
  noteChanges(mine, before)
  theirs.messages[1].inactive = true
  noteChanges(theirs, before)
  for (const joined of [mergeThreads(mine, theirs, {}), mergeThreads(theirs, mine, {})]) {
    expect(joined.messages[1]).toMatchObject({ content: 'new', inactive: true })
  }
})

test('a field keeps the change of the side that made it, and the later one if both did', () => {
  const before = threadOf('q1', { title: 'old', tags: ['a'], sentTs: 1 })
  const mine = structuredClone(before)
  Object.assign(mine, { title: 'mine', fav: true, updatedTs: 120 })
  noteChanges(mine, before)
  const theirs = { ...structuredClone(before), title: 'theirs', tags: ['a', 'b'], updatedTs: 130 }
  expect(mergeThreads(mine, theirs, mine.unsent!.fields)).toMatchObject({
    title: 'theirs',
    fav: true,
    tags: ['a', 'b'],
  })
  mine.updatedTs = 140
  const joined = mergeThreads(mine, theirs, mine.unsent!.fields)
  expect(joined).toMatchObject({ title: 'mine', fav: true, tags: ['a', 'b'], updatedTs: 140 })
  // Once the cloud has taken that over, nothing is left to send.
  expect(mergeThreads(mine, joined, mine.unsent!.fields).unsent).toBeUndefined()
})

test.each([
  ['both added some', 'a', 'a mine', 'a theirs', 'a mine theirs'],
  ['the first ones', '', 'mine', 'theirs', 'mine theirs'],
  ['one was removed there', 'a b', 'a b mine', 'b', 'b mine'],
  ['one was removed here', 'a b', 'b', 'a b theirs', 'b theirs'],
  ['one was renamed here', 'a b', 'mine b', 'a b theirs', 'mine b theirs'],
  ['both removed some', 'a b c', 'a c', 'b c', 'c'],
])('tags that were changed on two devices: %s', (_, ...lists) => {
  const [earlier, here, there, joined] = lists.map(names => names.split(' ').filter(Boolean))
  const before = threadOf('q1', { tags: earlier, sentTs: 1 })
  for (const updatedTs of [90, 110]) {
    const mine = { ...structuredClone(before), tags: here, updatedTs }
    noteChanges(mine, before)
    expect(mergeThreads(mine, threadOf('q1', { tags: there }), mine.unsent!.fields).tags).toEqual(joined)
  }
})

test('a summary that a person has written is kept if a model has extended the old one on another device', () => {
  const old = { texto: 'Old', em: 10, manual: true }
  const written = { texto: 'By hand', em: 20, manual: true }
  const extended = { texto: 'Old, and more', em: 30, written: old }
  const before = threadOf('q1', { autoResumo: old, sentTs: 1 })
  for (const [here, there] of [
    [written, extended],
    [extended, written],
  ]) {
    for (const updatedTs of [90, 110]) {
      const mine = { ...structuredClone(before), autoResumo: here, updatedTs }
      noteChanges(mine, before)
      const theirs = threadOf('q1', { autoResumo: there })
      expect(mergeThreads(mine, theirs, mine.unsent!.fields).autoResumo).toEqual(written)
    }
  }
})

test('stars, favourites and prompts follow their messages', () => {
  const prompt = (at: number) => ({ summary: `${at}`, timestamp: '', messageIndex: at })
  const mine = threadOf('q1 a2 q7 a8', { ratings: { 1: 5, 3: 4 }, activities: [prompt(0), prompt(2)] })
  const theirs = threadOf('q1 a2 q3 a4', { ratings: { 3: 2 }, activities: [prompt(0), prompt(2)], updatedTs: 101 })
  const joined = mergeThreads(mine, theirs, {})
  expect(midsOf(joined)).toBe('q1 a2 q3 a4 q7 a8')
  // `theirs` has the first reply without stars, so somebody has taken them back.
  expect(joined.ratings).toEqual({ 3: 2, 5: 4 })
  expect(joined.activities.map(({ messageIndex }) => messageIndex)).toEqual([0, 2, 4])
})

test('stars and favourites from two devices are all kept, but for a favourite that one has taken back', () => {
  const favourites = (...places: number[]) =>
    places.map(messageIndex => ({ kind: 'ai' as const, content: `${messageIndex}`, timestamp: '', messageIndex }))
  const before = threadOf('a1 a2 a3 a4 a5', { favorites: favourites(0, 1, 2), ratings: { 0: 3 }, sentTs: 1 })
  for (const updatedTs of [90, 110]) {
    const mine = { ...structuredClone(before), favorites: favourites(1, 2, 3), ratings: { 0: 3, 1: 5 }, updatedTs }
    noteChanges(mine, before)
    const theirs = threadOf('a1 a2 a3 a4 a5', { favorites: favourites(0, 1, 4), ratings: { 0: 3, 2: 1 } })
    const joined = mergeThreads(mine, theirs, mine.unsent!.fields)
    expect(joined.favorites).toEqual(favourites(1, 3, 4))
    expect(joined.ratings).toEqual({ 0: 3, 1: 5, 2: 1 })
  }
})

test('prompts whose indexes have moved are sent even if both lists look the same', () => {
  const activities = [{ summary: 'prompt', timestamp: '', messageIndex: 0 }]
  const theirs = threadOf('q1 a2 q3', { activities })
  const joined = mergeThreads(threadOf('q3', { activities, updatedTs: 101 }), theirs)
  expect(joined.activities.map(({ messageIndex }) => messageIndex)).toEqual([0, 2])
  expect(joined.unsent?.fields).toHaveProperty('activities')
  expect(mergeThreads(theirs, joined, {}).unsent).toBeUndefined()
})

test('merging keeps the array and the message objects of the open thread', () => {
  const thread = threadOf('q1 a2')
  const { messages, attachments } = thread
  const [, reply] = messages
  const newer = threadOf('q1 a2 q3', { attachments: [{ name: 'x', type: 'text/plain' }], updatedTs: 101 })
  newer.messages[1] = message('a2', { content: 'edited', changedTs: 3 })
  overwriteThread(thread, mergeThreads(thread, newer))
  expect(thread.messages).toBe(messages)
  expect(thread.attachments).toBe(attachments)
  expect(messages[1]).toBe(reply)
  expect([reply.content, messages.length, attachments.length]).toEqual(['edited', 3, 1])
})

test('a save finds out by itself which messages were changed, added and deleted', () => {
  const before = threadOf('q1 a2 q3', { sentTs: 1 })
  const thread = structuredClone(before)
  thread.messages[0].content = 'other'
  thread.messages.splice(1, 1)
  thread.messages.push(message('a4', { mid: 'q1' }))
  noteChanges(thread, before)
  expect(thread.messages[0].changedTs).toBeGreaterThan(Date.now() - 1000)
  expect(Object.keys(thread.removed!)).toEqual(['a2'])
  expect(new Set(thread.messages.map(({ mid }) => mid)).size).toBe(3)
  expect(thread.unsent?.messages).toHaveLength(2)
})

test('merging keeps the files of both devices, prefers those that were read, and restores no deleted one', () => {
  const file = (fid: string, extracting = false) => ({ name: fid, type: 'text/plain', fid, extracting })
  const stored = { ...file('fid#eeeee', true), storageId: 'key' }
  const mine = threadOf('q1', { attachments: [file('fid#aaaaa'), file('fid#bbbbb', true), file('fid#ccccc'), stored] })
  const theirs = threadOf('q1', {
    attachments: [file('fid#bbbbb'), file('fid#ddddd'), file('fid#eeeee', true)],
    removed: { 'fid#aaaaa': 10 },
    updatedTs: 99,
  })
  for (const joined of [mergeThreads(mine, theirs), mergeThreads(theirs, mine)]) {
    expect(joined.attachments.map(({ name, extracting }) => [name, extracting]).sort()).toEqual([
      ['fid#bbbbb', false],
      ['fid#ccccc', false],
      ['fid#ddddd', false],
      ['fid#eeeee', true],
    ])
    // The device that has a file's bytes keeps their `storageId`.
    expect(joined.attachments).toContainEqual(stored)
  }
  // The knowledge base may have read a document before this device has stored its bytes.
  const known = { ...file('fid#fffff', true), analysisStatus: 'analyzed' as const }
  const [before, after] = [file('fid#fffff', true), known].map((one, at) =>
    threadOf('q2', { attachments: [one], updatedTs: at }),
  )
  expect(mergeThreads(after, before).attachments).toEqual([known])
})
