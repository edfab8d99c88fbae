import postcss from 'postcss'
import { expect, test } from 'vitest'
import { limitHover } from './hover'

test.each([
  ['.a:hover{top:0}', '@media (hover: hover){.a:hover{top:0}}'],
  ['.a:active,.a:hover{top:0}', '.a:active{top:0}@media (hover: hover){.a:hover{top:0}}'],
  ['.a{&:hover{top:0}}', '.a{@media (hover: hover){&:hover{top:0}}}'],
  // Styles that also apply without a pointer, by keyboard or tap, stay as they are.
  ['.a:is(:hover,:focus-within) .b{top:0}', '.a:is(:hover,:focus-within) .b{top:0}'],
  ['.a:not(:hover) .b{top:0}', '.a:not(:hover) .b{top:0}'],
])('%s applies to touch screens only where it is meant to', async (written, built) => {
  expect((await postcss([limitHover()]).process(written, { from: undefined })).css).toBe(built)
})
