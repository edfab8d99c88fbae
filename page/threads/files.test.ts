import { expect, test } from 'vitest'
import { filesOnlyIn } from './files'
import { newMessage } from './message'
import { wholeThread } from './thread'

const picture = (...imageRefs: string[]) => newMessage({ role: 'user', imageRefs })

test('files that a private branch still shows outlive its origin, and go with the branch', () => {
  const origin = wholeThread({
    id: 1,
    attachments: [
      { name: 'a', type: '', storageId: 'own' },
      { name: 'b', type: '', storageId: 'shared' },
      { name: 'c', type: '' },
    ],
    messages: [picture('shared', 'seen')],
  })
  const branch = wholeThread({ id: 2, messages: [picture('shared')] })
  expect(filesOnlyIn(origin, [origin, branch])).toEqual(['own', 'seen'])
  expect(filesOnlyIn(branch, [branch])).toEqual(['shared'])
})
