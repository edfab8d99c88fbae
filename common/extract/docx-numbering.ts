import { walkXml } from './xml'
import type { Package } from './zip'

interface Level {
  start: number
  kind: string
  /** A template: in "%1.%2)" stand the numbers of the first and the second level. */
  text: string
  /** How many of the levels above start this one anew. In many contracts, clauses go on counting across chapters: 0. */
  restartingLevels: number
  /** Whether the numbers of the levels above are written in digits, too: "1.1" below "I". */
  isLegal?: boolean
}

/** Whether a `w:val` switches its element off. Without one, the element is on. */
export const isOff = (value: string) => /^(0|false|off)$/.test(value)

const letters = (value: number) => String.fromCharCode(97 + ((value - 1) % 26)).repeat(Math.ceil(value / 26))

const roman = (value: number) => {
  let out = ''
  const numerals = 'm 1000 cm 900 d 500 cd 400 c 100 xc 90 l 50 xl 40 x 10 ix 9 v 5 iv 4 i 1'.split(' ')
  for (let at = 0; at < numerals.length; at += 2)
    for (; value >= Number(numerals[at + 1]); value -= Number(numerals[at + 1])) out += numerals[at]
  return out
}

const formatNumber = (value: number, kind: string) => {
  if (value < 1 || value > 10_000) return String(value)
  if (kind === 'lowerLetter') return letters(value)
  if (kind === 'upperLetter') return letters(value).toUpperCase()
  if (kind === 'lowerRoman') return roman(value)
  if (kind === 'upperRoman') return roman(value).toUpperCase()
  return kind === 'decimalZero' ? String(value).padStart(2, '0') : String(value)
}

/** Returns a function that counts the paragraphs of lists, as Word does, and returns each one's number or dash. */
export const newListNumbering = async (pack: Package) => {
  const lists = new Map<string, Level[]>()
  /** The lists that list styles define, and the styles of the lists that use one. */
  const styled = new Map<string, string>()
  const styleOf = new Map<string, string>()
  const instances = new Map<string, { list: string; restarts: Map<number, number> }>()
  let list = ''
  let instance = ''
  let level = 0
  await walkXml(pack.read('word/numbering.xml'), {
    open(name, attributes) {
      const value = attributes['w:val']
      const current = lists.get(list)?.[level]
      if (name === 'abstractNum') lists.set((list = attributes['w:abstractNumId']), [])
      else if (name === 'num') {
        list = ''
        instances.set((instance = attributes['w:numId']), { list: '', restarts: new Map() })
      } else if (name === 'abstractNumId') instances.get(instance)!.list = value
      else if (name === 'lvl' || name === 'lvlOverride') {
        level = Number(attributes['w:ilvl'])
        const levels = lists.get(list)
        if (levels && level < 9) levels[level] = { start: 1, kind: 'decimal', text: '', restartingLevels: level }
      } else if (name === 'styleLink') styled.set(value, list)
      else if (name === 'numStyleLink') styleOf.set(list, value)
      else if (name === 'startOverride') instances.get(instance)?.restarts.set(level, Number(value))
      else if (current && name === 'start') current.start = Number(value)
      else if (current && name === 'numFmt') current.kind = value
      else if (current && name === 'lvlText') current.text = value ?? ''
      else if (current && name === 'lvlRestart') current.restartingLevels = Number(value)
      else if (current && name === 'isLgl') current.isLegal = !isOff(value)
    },
  })

  const counts = new Map<string, number[]>()
  const started = new Set<string>()
  return (numId: string, depth: number): string => {
    const { list: ownList, restarts } = instances.get(numId) ?? { list: '', restarts: new Map<number, number>() }
    const list = styled.get(styleOf.get(ownList) ?? '') ?? ownList
    const levels = lists.get(list)
    const own = levels?.[depth]
    if (!levels || !own) return ''
    const numbers = counts.get(list) ?? []
    counts.set(list, numbers)
    const restart = started.has(`${numId} ${depth}`) ? undefined : restarts.get(depth)
    started.add(`${numId} ${depth}`)
    numbers[depth] = restart ?? (numbers[depth] === undefined ? own.start : numbers[depth] + 1)
    for (let at = depth + 1; at < numbers.length; at++) {
      if (depth < (levels[at]?.restartingLevels ?? at)) delete numbers[at]
    }
    const indent = '  '.repeat(depth)
    if (own.kind === 'bullet') return `${indent}- `
    if (own.kind === 'none' || !own.text) return indent
    const text = own.text.replace(/%(\d)/g, (_, place) => {
      const at = Number(place) - 1
      return formatNumber(numbers[at] ?? levels[at]?.start ?? 1, (!own.isLegal && levels[at]?.kind) || 'decimal')
    })
    return `${indent}${text} `
  }
}
