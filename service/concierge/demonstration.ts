import {
  type ActionId,
  type ConciergeEntry,
  type ConciergeSnapshot,
  REPORT_PREFIX,
  SYSTEM_PREFIX,
} from '../../common/concierge'
import { LANGUAGES, type Language } from '../../common/reply-language'
import { textOf } from '../models/message'
import { REPLIES, type Replies } from './demonstration-words'

const actionMarker = (id: ActionId, ...args: string[]) => `[[ACAO:${[id, ...args].join('::')}]]`

/** The name in a piece of a request, without quotes and words such as "called" in front of it. */
const nameIn = (text: string) =>
  text
    .replace(/^(?:chamad[ao]|called|named|llamad[ao]|para(?: a| o)?|for(?: the)?|de|(?:с|под) названием|для)\s+/i, '')
    .replace(/^[\s"“«'「:]+|[\s"”»'」.!。！]+$/g, '')
    .replaceAll(/::|]]/g, ' ')

/** The newest thing whose name contains the text, or is contained in it. */
const findByName = <T>(things: T[], nameOf: (thing: T) => string, text: string) =>
  things.findLast(one => {
    const name = nameOf(one).toLowerCase()
    return !!name && !!text && (text.toLowerCase().includes(name) || name.includes(text.toLowerCase()))
  })

const THREAD = '(?:thread|conversa|conversation|hilo|тред|话题)'
/** The page calls them projects, and many people folders. */
const FOLDER = '(?:projeto|pasta|project|folder|proyecto|carpeta|проект|папк[уа]|项目|文件夹)'

/** The requests that the model follows, in all languages. Each pattern captures the arguments of its action. */
const REQUESTS: [RegExp, (found: string[], snapshot: ConciergeSnapshot | null) => string][] = [
  [
    new RegExp(
      `^(?:mova|move|mueve|перемести|把).*?${THREAD}\\s*(.+?)\\s*(?:para|to|al?|в|移到)(?: [ao]| the| la)?\\s*${FOLDER}\\s*(.+)$`,
      'i',
    ),
    ([title, folder], snapshot) => {
      const thread = findByName(snapshot?.threads ?? [], ({ t }) => t, nameIn(title))
      const project = findByName(snapshot?.pastas ?? [], ({ n }) => n, nameIn(folder))
      return actionMarker('mover-thread', thread?.i ?? nameIn(title), project?.i ?? nameIn(folder))
    },
  ],
  [
    new RegExp(
      `^(?:cri[ea]r?|create|make|crea|создай|创建|新建)\\s*(?:uma?|an?|una?|一个)?\\s*(?:nov[ao]|new|nuev[ao]|новую|новый|新)?\\s*${FOLDER}\\s*(.+)$`,
      'i',
    ),
    ([name]) => actionMarker('criar-pasta', nameIn(name)),
  ],
  [
    new RegExp(
      `^(?:就该主题)?(?:cri[ea]r?|create|make|abra|open|crear?|создай|создать|创建|新建)\\s*(?:uma?|a|un|一个)?\\s*(?:nova|new|nuevo|новый|新)?\\s*${THREAD}\\s*(?:nova|nuevo)?(?:\\s(?:sobre o|about the|sobre el|на эту) \\p{L}+)?\\P{L}*$`,
      'iu',
    ),
    () => actionMarker('nova-thread'),
  ],
  [
    /^(?:abra|open|abre|abrir|открой|открыть|打开)\s*(?:as|the|la|los)?\s*(?:configura|settings|ajustes|настройки|设置)/i,
    () => actionMarker('abrir-config'),
  ],
  [
    /^(?:envie|send|envía|envia|отправь|发送)\s*(?:o|the|el)?\s*(?:prompt|промпт|提示词?)\s*(.+)$/i,
    ([text]) => actionMarker('enviar-prompt', nameIn(text)),
  ],
  [
    /^(?:busque|busca|procure|search(?: for)?|find|найди|搜索)\s*(.+)$/i,
    ([text]) => actionMarker('buscar', nameIn(text)),
  ],
]

const VERBS =
  'crie|abra|mova|coloque|ponha|adicione|envie|busque|procure|mostre|escreva|' +
  'create|make|open|move|put|add|send|search|find|show|write|' +
  'crea|abre|mueve|pon|añade|agrega|envía|busca|muestra|escribe|' +
  'создай|открой|перемести|положи|добавь|отправь|найди|покажи|напиши'

/** Matches the words between two requests. The text of a prompt to send is never split, since it may ask for two things. */
const BETWEEN_REQUESTS = new RegExp(
  '(?<!(?:prompt|промпт|提示).*)' +
    `(?:[,;.]?\\s+(?:and|e|y|и)(?:\\s+(?:then|depois|luego|потом))?\\s+(?=(?:${VERBS})(?!\\p{L}))|` +
    '[，；]?\\s*(?:然后|并且?|，)\\s*(?=[把放移加]|创建|新建|打开|搜索|发送))',
  'isu',
)

/** Matches polite words at the beginning of a request. */
const POLITE = new RegExp(
  "^¿?(?:(?:por favor|please|пожалуйста|quero|queria|gostaria de|(?:você )?(?:pode|poderia)|i(?: want|[’']d like) to|" +
    '(?:can|could|would) you|quiero|quisiera|(?:me )?(?:puedes|podrías)|хочу|(?:ты )?(?:можешь|можно)|мне нужно)(?!\\p{L})|' +
    '请|麻烦|帮我|我想要?|(?:你)?(?:能不能|可以|能))[\\s,，]*',
  'iu',
)

const withoutPoliteWords = (part: string): string =>
  POLITE.test(part) ? withoutPoliteWords(part.replace(POLITE, '')) : part

const markerFor = (part: string, snapshot: ConciergeSnapshot | null) => {
  for (const [pattern, answer] of REQUESTS) {
    const found = withoutPoliteWords(part).match(pattern)
    if (found) return answer(found.slice(1), snapshot)
  }
}

const ABOUT_THREAD = new RegExp(THREAD, 'i')

/** Things that only the person can do. A request for one is answered with an explanation. */
const BY_HAND: [keyof Replies['how'], RegExp][] = [
  ['remove', /delet|exclu|apag|elimin|borr|удал|删除/i],
  ['rename', /renam|renome|renombr|переимен|重命名|改名/i],
]

/** The subjects of the questions that the page suggests. */
const SUBJECTS: [keyof Replies['how'], RegExp][] = [
  ['knowledge', /conhecimento|conocimiento|knowledge|знани|知识/i],
  ['coop', /co-?op|协作/i],
  ['publish', /public|publish|публик|опублик|发布/i],
  ['modes', /modos|modes|режим|模式/i],
  [
    'thread',
    new RegExp(
      `(?:cri[ao]|creat|make|start|new|nov[ao]|cre[ao]|nuev|созда|нов|建).*${THREAD}|${THREAD}.*(?:nov|nuev)`,
      'i',
    ),
  ],
]
const HOW_TO_QUESTION = /^\P{L}*(?:como|how|cómo|как|где|onde|where|dónde)(?!\p{L})|如何|怎/iu

/** The page's language, unless a request is clearly in another one. */
const languageOf = (text: string, page: Language): Language => {
  const countMatches = (language: Language) => text.match(REPLIES[language].spoken)?.length ?? 0
  return LANGUAGES.reduce((best, one) => (countMatches(one) > countMatches(best) ? one : best), page)
}

/** The concierge's answer while there is no model, made by rules. */
export const demonstrateConcierge = (historico: ConciergeEntry[], snapshot: ConciergeSnapshot | null): string => {
  const texts = historico.filter(({ role }) => role === 'user').map(textOf)
  const last = texts.at(-1) ?? ''
  // The page asks for actions that an answer promised but forgot. This model never forgets any, and says so by "nada".
  if (last.startsWith(SYSTEM_PREFIX)) return 'nada'
  const request = (texts.findLast(text => !text.startsWith(REPORT_PREFIX) && !text.startsWith(SYSTEM_PREFIX)) ?? '')
    .trim()
    .slice(0, 2000)
  const replies = REPLIES[languageOf(request, snapshot?.lingua ?? 'pt')]
  const parts = request.split(BETWEEN_REQUESTS)
  if (last.startsWith(REPORT_PREFIX)) {
    if (/\bFALHOU: /.test(last)) return replies.failed
    if (/\bAGUARDA: /.test(last)) return replies.waits
    const undone = parts.filter(part => !markerFor(part, snapshot)).join('; ')
    return undone ? replies.partly.replace('{rest}', () => undone) : replies.done
  }
  const asksHow = HOW_TO_QUESTION.test(request)
  const markers = asksHow ? [] : parts.flatMap(part => markerFor(part, snapshot) ?? [])
  const byHand = !markers.length && ABOUT_THREAD.test(request) && BY_HAND.find(([, words]) => words.test(request))
  if (byHand) return replies.how[byHand[0]]
  if (asksHow) {
    const subject = SUBJECTS.find(([, words]) => words.test(request))
    return subject ? replies.how[subject[0]] : replies.able
  }
  return markers.length ? [`${replies.begins}\n`, ...markers].join('\n') : replies.able
}
