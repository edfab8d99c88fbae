import { expect, test } from 'vitest'
import { estruturaDeDados, type StructurePlan } from '../../structure/plan'
import { mergePlans } from './plans'

const plan = (fields: Partial<StructurePlan>) =>
  estruturaDeDados({ resumo: 'R', ramos: [{ nome: 'A', detalhe: 'a' }], perguntas: ['P?', 'Q?'], ...fields })

const long = 'x'.repeat(4100)
const many = Array.from({ length: 14 }, (_, at) => `passo ${at}`)

test.each<[name: string, had: object, mine: object, theirs: object, expected: object]>([
  ['what others have changed comes in', {}, {}, { resumo: 'Deles' }, { resumo: 'Deles' }],
  [
    'what is being typed stays',
    {},
    { resumo: 'Meu' },
    { perguntas: ['P?', 'Z?'] },
    { resumo: 'Meu', perguntas: ['P?', 'Z?'] },
  ],
  ['if both change one text, the typed one stays', {}, { resumo: 'Meu' }, { resumo: 'Deles' }, { resumo: 'Meu' }],
  [
    'changes to the name and the text of one branch are joined',
    {},
    { ramos: [{ nome: 'Meu', detalhe: 'a' }] },
    { ramos: [{ nome: 'A', detalhe: 'deles' }] },
    { ramos: [{ nome: 'Meu', detalhe: 'deles' }] },
  ],
  [
    'a text that the room had to cut stays whole here',
    { resumo: long.slice(0, 4000) },
    { resumo: long },
    { resumo: long.slice(0, 4000), tema: 'T' },
    { resumo: long, tema: 'T' },
  ],
  [
    'items for which the room has no place stay here',
    { passos: many.slice(0, 12) },
    { passos: many },
    { passos: ['novo', ...many.slice(1, 12)] },
    { passos: ['novo', ...many.slice(1)] },
  ],
  [
    'a new plan replaces this one',
    {},
    { perguntas: ['Minha?', 'Q?'] },
    { perguntas: ['Nova?'] },
    { perguntas: ['Nova?'] },
  ],
  [
    'a gap in the room’s list of branches is left out',
    {},
    {},
    { ramos: { 0: { nome: 'A', detalhe: 'a' }, 2: { nome: 'C' } } },
    { ramos: [{ nome: 'A', detalhe: 'a' }, { nome: 'C' }] },
  ],
])('merging a plan from the room: %s', (_, had, mine, theirs, expected) => {
  expect(mergePlans(plan(had), plan(mine), plan(theirs))).toMatchObject(plan(expected))
})
