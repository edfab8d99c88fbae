import { expect, test } from 'vitest'
import { draftIn, intentIn } from './draft'
import { personNamed, taskPickBoard } from './matching'

test.each([
  ['/task', ''],
  ['/TASK   para a Bruna', 'para a Bruna'],
  ['/task\ncom\numa lista', 'com\numa lista'],
  ['/tasks', null],
  ['Use /task', null],
])('the task that %j asks for: %j', (text, intent) => {
  expect(intentIn(text)).toBe(intent)
})

const boards = ['Loja Azul e Cia', 'Loja Azul', 'Meu pessoal', 'Férias'].map(name => ({ id: name, name, lists: [] }))

test.each([
  ['one with exactly the organisation’s name, if there is one', 'loja azul', 'Férias', 'Loja Azul', 'empresa'],
  ['one with the project’s name', 'Lo', 'ferias 2027', 'Férias', 'projeto'],
  ['a personal one', '', 'Fé', 'Meu pessoal', 'pessoal'],
])('the board that a task gets: %s', (_, orgName, folder, name, motivo) => {
  const { board, ...why } = taskPickBoard({ boards, orgName }, { folder, last: 'Férias' })
  expect([board.name, why.motivo]).toEqual([name, motivo])
})

test('if no name fits, the last board is taken, or the first one if that is gone', () => {
  const others = { boards: boards.slice(0, 2), orgName: '' }
  expect(taskPickBoard(others, { last: 'Loja Azul' })).toMatchObject({ board: boards[1], motivo: 'ultimo' })
  expect(taskPickBoard(others, { last: 'Férias' })).toMatchObject({ board: boards[0], motivo: 'primeiro' })
})

test.each([
  ['@joao', 'João da Silva'],
  ['Bruna Rocha de Melo', 'Bruna Rocha'],
  ['rocha', 'Bruna Rocha'],
  ['Ana', 'Ana Prado'],
  ['mari', 'Mariana Lopes'],
  ['semnome', ''],
  ['Carlos', undefined],
  ['@', undefined],
])('the name "%s" means %s', (cited, fullName) => {
  const members = [
    { id: '1', fullName: '', username: 'semnome' },
    { id: '2', fullName: 'João da Silva', username: 'jsilva' },
    { id: '3', fullName: 'Bruna Rocha', username: 'bruna' },
    { id: '4', fullName: 'Mariana Lopes', username: 'marilopes' },
    { id: '5', fullName: 'Ana Prado', username: 'aprado' },
  ]
  expect(personNamed(members, cited)?.fullName).toBe(fullName)
})

test.each([
  ['{"titulo": "A", "prazo": "2027-1-8", "responsavel": "NULL"}', { title: 'A', due: '', wantedName: '' }],
  ['Claro: {"descricao": "B", "prazo": " 2027-01-08 ", "responsavel": null} Pronto.', { due: '2027-01-08' }],
  ['{"titulo": "A", "prazo": "2027-13-45"}', { due: '' }],
  ['{"titulo": "A", "prazo": "2027-02-30"}', { due: '' }],
  ['{"prazo": "2027-01-08"}', null],
  ['Não sei.', null],
])('a draft is read from %s', (answer, draft) => {
  const read = draftIn(answer)
  if (draft) expect(read).toMatchObject(draft)
  else expect(read).toBeNull()
})
