/** `ACAO`, also as people write it. */
const WORD = 'A[CÇ][AÃ]O'

/** How `[[ACAO:id::argument]]` begins, also with blanks between its parts. */
const HEAD = new RegExp(`\\[\\[\\s*${WORD}\\s*:`, 'g')

/** A marker that nothing ends, with its line. */
const OPEN = new RegExp(`\\[\\[\\s*${WORD}\\s*:\\s*([^\\]:\\n]*)[^\\n]*`, 'g')

/** The beginning of a marker at the end of what has come so far. */
const ARRIVING = new RegExp(`\\[\\[\\s*${WORD}\\s*:[\\s\\S]*$|\\[\\[?\\s*(?:A(?:[CÇ](?:[AÃ]O?)?)?\\s*)?$`)

export interface Marked {
  id: string
  args: string[]
}

/** A marker by what stands in it. Models invent ids, with blanks and colons in them too. */
const markedIn = (inside: string): Marked | null => {
  const [id, ...args] = inside.split('::').map(part => part.trim())
  return /[\]\n]/.test(id) ? null : { id, args }
}

/**
 * What people read of an answer, and the actions that it asks for. Of a marker that is still arriving, nothing shows; one that
 * has no end when the answer `isWhole` is told by its id, and hides nothing but its own line.
 */
export const extrairAcoes = (raw: string, isWhole = false): { texto: string; acoes: Marked[]; abertas: string[] } => {
  const acoes: Marked[] = []
  const abertas: string[] = []
  const heads = [...raw.matchAll(HEAD)]
  let rest = raw.slice(0, heads[0]?.index)
  // No pattern looks for the end: one that tries every way to part its blanks takes minutes where there is none.
  for (const [at, { 0: head, index }] of heads.entries()) {
    const text = raw.slice(index, heads[at + 1]?.index)
    const end = text.indexOf(']]', head.length)
    const marked = end < 0 ? null : markedIn(text.slice(head.length, end))
    if (marked) acoes.push(marked)
    rest += marked ? text.slice(end + 2) : text
  }
  const said = isWhole
    ? rest.replace(OPEN, (_, id: string) => {
        abertas.push(id.trim())
        return ''
      })
    : rest.replace(ARRIVING, '')
  return { texto: said.replace(/\n{3,}/g, '\n\n').trim(), acoes, abertas }
}

/** What others wrote can't ask for actions, also when the model repeats it, or makes a link of it. */
export const withoutActions = (text: string) =>
  text.replace(new RegExp(`(?<!\\[)(?:\\[\\s*)+(?=${WORD}\\s*:)`, 'gi'), '')

const OPENERS = "vou|irei|deixa eu|deixa-me|i will|i['’]ll|let me|voy a|(?:я )?сейчас|я"
/** What stands between a promise and its deed. With other words there, it is an explanation that begins. */
const BETWEEN = 'já|agora|mesmo|então|logo|te|lhe|now|just|quickly|go ahead and|ahora|ya|mismo'
const DEEDS =
  'busca|pesquis|procur|ativ|desativ|lig|deslig|cri|envi|ger|abr|analis|mov|adicion|remov|resum|us|verific|apag|faz|' +
  'creat|send|generat|open|add|search|turn|delet|do|crear|hac|activ|añad|elimin|' +
  '(?:созда|отправ|откро|найд|поищ|добав|перемещ|удал|включ|выключ|сдела)\\p{L}*[юм](?!\\p{L})'
const PROMISE = new RegExp(
  `(?<!\\p{L}|(?:não|no|not)\\s)(?:${OPENERS})\\s+(?:(?:${BETWEEN})\\s+)*(?:${DEEDS})|` +
    '我(?:来|会|这就|现在就?|马上)+[为帮给]?[您你]?(?:创建|新建|发送|打开|搜索|查找|添加|移动|删除|生成|开启|关闭)',
  'iu',
)

/** What is offered, and waits for the person's word. */
const OFFER = /(?<!\p{L})(?:se|caso|quando|if|when|once|si|cuando|если|когда|хотите)(?!\p{L})|如果|如需|[?？]/iu

/** Whether a short answer says that it does something. Without a marker, nothing comes of it. */
export const promessaSemAcao = (texto: string) =>
  texto.length <= 600 &&
  (texto.match(/[^.!?。！？\n]+[.!?。！？]?/gu) ?? []).some(one => PROMISE.test(one) && !OFFER.test(one))
