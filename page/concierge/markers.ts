import { ACTIONS } from '../../common/concierge'

/** `ACAO:` as models write it: also in small letters, with its accents, in the person's language, and with a Chinese colon. */
const ACTION_WORD = '(?:A[CÇ][AÃ]O|ACTION|ACCI[OÓ]N|ДЕЙСТВИЕ|动作|操作)\\s*[:：]'

/** How `[[ACAO:id::argument]]` begins, also with blanks between its parts. */
const HEAD = new RegExp(`\\[\\[\\s*${ACTION_WORD}`, 'gi')

/** A marker without its closing brackets, up to the end of the line. */
const UNCLOSED_MARKER = new RegExp(`\\[\\[\\s*${ACTION_WORD}\\s*([^\\]:：\\n]*)[^\\n]*`, 'gi')

/** A marker that has only arrived in part, at the end of the text. */
const ARRIVING_MARKER = new RegExp(`\\[\\[\\s*${ACTION_WORD}[\\s\\S]*$|\\[(?:\\[\\s*(?:\\p{L}{1,8}\\s*)?)?$`, 'iu')

export interface Marker {
  id: string
  args: string[]
}

/** Quotes or brackets around a whole argument. */
const QUOTED_ARGUMENT = /^(?:"([^"]*)"|'([^']*)'|“([^”]*)”|«([^»]*)»|<([^<>]*)>)$/

/** An argument without the quotes and the name that models put around it. `listedName` is its name in `ACTIONS`. */
const cleanArgument = (arg: string, listedName = '') => {
  const name = listedName.match(/\p{L}+/u)
  const value = name ? arg.replace(new RegExp(`^${name}\\s*[=:]\\s*`, 'i'), '') : arg
  return value.replace(QUOTED_ARGUMENT, '$1$2$3$4$5')
}

/** Parses the inside of a marker. Models also invent ids, with blanks and colons in them. */
const parseMarker = (inside: string): Marker | null => {
  const [id, ...args] = inside.split(/::|：：/).map(part => part.trim())
  const argNames: readonly string[] = ACTIONS.find(one => one.id === id)?.args ?? []
  return /[\]\n]/.test(id) ? null : { id, args: args.map((arg, at) => cleanArgument(arg, argNames[at])) }
}

/**
 * Splits an answer into the text for people and the actions that it asks for. A marker that is still arriving is hidden. In an
 * answer that `isWhole`, markers without an end are listed in `abertas`, and hide only their own line.
 */
export const extrairAcoes = (raw: string, isWhole = false): { texto: string; acoes: Marker[]; abertas: string[] } => {
  const acoes: Marker[] = []
  const abertas: string[] = []
  const heads = [...raw.matchAll(HEAD)]
  let remaining = raw.slice(0, heads[0]?.index)
  // The end is found without a pattern, whose backtracking could take minutes on a long run of blanks.
  for (const [at, { 0: head, index }] of heads.entries()) {
    const text = raw.slice(index, heads[at + 1]?.index)
    const end = text.indexOf(']]', head.length)
    const marker = end < 0 ? null : parseMarker(text.slice(head.length, end))
    if (marker) acoes.push(marker)
    remaining += marker ? text.slice(end + 2) : text
  }
  const shown = isWhole
    ? remaining.replace(UNCLOSED_MARKER, (_, id: string) => {
        abertas.push(id.trim())
        return ''
      })
    : remaining.replace(ARRIVING_MARKER, '')
  return { texto: shown.replace(/\n{3,}/g, '\n\n').trim(), acoes, abertas }
}

/** Breaks markers in text by others, so that they trigger nothing, even if the model repeats them or makes a link of them. */
export const withoutActions = (text: string) =>
  text.replace(new RegExp(`(?<!\\[)(?:\\[\\s*)+(?=${ACTION_WORD})`, 'gi'), '')

const OPENERS = "vou|irei|deixa eu|deixa-me|i will|i['’]ll|let me|voy a|сейчас|я"
const ACTION_VERBS =
  'busca|pesquis|ativar|criar|enviar|gerar|abrir|analisar|mover|adicionar|remover|ligar|desligar|resumir|usar|procurar|imagem|imagens|verificar|' +
  'create|send|generate|open|add|search|turn|move|delet|enabl|crear|activar|añadir|eliminar|apagar|' +
  '(?:созда|отправ|откро|найд|поищ|добав|перемещ|удал|включ|выключ|сдела)\\p{L}*[юм](?!\\p{L})'
const DONE =
  '(?:cri|envi|adicion|marqu|ativ|desativ|lig|deslig|coloqu|ger|apagu|tir|renome)ei|movi|abri|removi|' +
  '(?:foi|foram|está|estão|ha sido|han sido) (?:cri|cre|envi|adicion|añad|marc|ativ|activ|lig|deslig|ger|apag|mov|remov)[ai]d[ao]s?|' +
  "i(?:['’]ve| have)?(?: just| already)? (?:created|moved|sent|added|tagged|enabled|disabled|turned|opened|removed|deleted|put)|" +
  '(?:is|are|has been|have been) (?:now )?(?:created|moved|sent|added|tagged|enabled|disabled|removed|deleted)|' +
  '(?:cre|envi|activ|desactiv|agregu|elimin)é|moví|añadí|abrí|he (?:creado|movido|enviado|añadido|activado|abierto|eliminado)|' +
  '(?:созда|перемести|отправи|добави|включи|выключи|откры|удали|сдела)л[аи]?|(?:созда|перемеще|добавле|включё|включе|удалё|удале)н[аоы]?'
const ACTS = '创建|新建|发送|打开|搜索|查找|添加|移动|删除|生成|开启|关闭'
const PROMISE = new RegExp(
  `(?<=^|[\\s.,!?])(?:(?:${OPENERS})\\s[^]{0,90}?(?:${ACTION_VERBS})|(?:${DONE})(?!\\p{L}))|` +
    `我(?:来|会|这就|现在就?|马上)+[为帮给]?[您你]?(?:${ACTS})|已经?[为帮给]?[您你]?(?:${ACTS})|(?:${ACTS})了`,
  'iu',
)

/** Whether a short answer seems to say that it acts, or has acted. That is a guess, so the model is then asked what it meant. */
export const promessaSemAcao = (texto: string) => texto.length <= 600 && PROMISE.test(texto)
