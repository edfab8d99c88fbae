import { expect, test } from 'vitest'
import { limitWords } from './title-words'

const ten = 'um dois três quatro cinco seis sete oito nove dez'
const twelve = `${ten} onze doze`

test.each([
  ['a word in the middle', ten, ten.replace('quatro', 'quatro x'), ten, 20],
  ['a word at the end', ten, `${ten} onze`, ten, 49],
  ['a space that parts a word', ten, ten.replace('cinco', 'cin co'), ten, 23],
  ['a long text that is pasted', '', twelve, ten, 49],
  ['one more word in a title that is longer already', twelve, `antes ${twelve}`, twelve, 0],
])('%s is refused where it goes beyond ten words', (_, before, after, text, caret) => {
  expect(limitWords(before, after)).toEqual({ text, caret })
})

test.each([
  ['with a letter less', twelve, twelve.replace('doze', 'doz')],
  ['with another word', twelve, twelve.replace('três', 'tres')],
  ['with its tenth word', ten.slice(0, -4), ten],
])('a title %s stays as it was written', (_, before, after) => {
  expect(limitWords(before, after)).toBeNull()
})
