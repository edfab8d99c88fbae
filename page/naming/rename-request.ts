/**
 * Splits a text into words, in lower case and without accents. Punctuation becomes the word ",", but hyphens in words stay, and
 * apostrophes are left out.
 */
const wordsOf = (text: string) =>
  text
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\p{M}'’]/gu, '')
    .replace(/(?:[^\p{L}\p{N}\s-]|-(?!\p{L}))+/gu, ' , ')
    .trim()
    .split(/\s+/)

/** Words that people use before they say what they want. */
const POLITE = new Set(
  wordsOf(`
    oi olá ok legal ótimo obrigado obrigada agora então por favor você vc pode poderia consegue quero queria gostaria
    preciso que me só
    hi hey great thanks now then so please can could would you i want like need to lets just
    hola genial gracias ahora entonces puedes podrías quiero quisiera necesito ya solo
    привет отлично спасибо теперь тогда пожалуйста можешь можете мог бы хочу нужно надо чтобы ты вы мне`),
)

/** How people ask in a language for other names of a thread: patterns of whole words, as `wordsOf` returns them. */
interface Phrasing {
  rename: string
  change: string
  names: string
  /** Words that introduce a new name, such as "a". */
  a: string
  and: string
  /** Words that lead to something else, to which the name then belongs. */
  away: string
  /** Whether adjectives follow the noun: "um título curto". */
  nounFirst?: true
  /** Words that connect the names with the thread, except where they lead to a new name: "change the title to Chat". */
  of: string
  this: string
  the: string
  thread: string
  /** Words that may follow `thread`, for example before the new name. Others change the meaning, as in "this chat app". */
  called: string
}

const PHRASINGS: Phrasing[] = [
  {
    rename: 'renome\\S+',
    change:
      '(?:atualiz|alter|tro[cq]|corri[gj]|defin|ajust|colo[cq]|refa)\\S+|(?:melhor|mud|ger|cri)(?:e|a|ar)|de|da|dar',
    names: 'nomes?|titulos?|tags?|etiquetas?',
    a: 'o|uns|umas?|um|outr[oa]s?|nov[oa]s?',
    and: 'e|,',
    away: 'aos?|[dn][ao]s?|de|em|[dn]?es[st][ae]|por|para|pra|com|que|seu',
    nounFirst: true,
    of: '(?:para|pra)(?= (?:[ao]|es[st][ae]) )|a',
    this: 'd?es[st][ae]',
    the: '[ao]|d[ao]|ao',
    thread: 'thread|conversa|chat|(?<=es[st]a )aba',
    called:
      'para|pra|por|como|agora|novamente|de (?:novo|acordo)|com base|em (?:portugues|ingles|espanhol|russo|chines)|\\S+mente|porque|pois|conforme|segundo|se|focando|pensando',
  },
  {
    rename: 'rename|retitle|retag',
    change: 'update|change|alter|swap|fix|correct|improve|set|adjust|make|generate|create|redo|give|edit',
    names: 'names?|titles?|tags?',
    a: 'an?|the|some|another|other|new|better',
    and: 'and|,',
    away: 'of|for|to|in|on|from|with|that|as|your|yourself',
    of: 'of|for|on|to(?= this )',
    this: 'this|our|my',
    the: 'the',
    thread: '(?:thread|conversation|chat)s?',
    called:
      'to|into|as|by|for|so|now|again|based|using|in (?:portuguese|english|spanish|russian|chinese)|\\S+ly|because|since|if|focusing|please',
  },
  {
    rename: 'renombr\\S+',
    change:
      '(?:actualiz|alter|cambi|corri[gj]|defin|ajust|gener|reha[cz])\\S+|(?:mejor|cre)(?:e|a|ar)|pon(?:le|er|ga)?|da(?:le|r)?',
    names: 'nombres?|titulos?|tags?|etiquetas?',
    a: 'el|un[oa]?s?|otr[oa]s?|nuev[oa]s?',
    and: 'y|,',
    away: 'al?|del?|en|por|para|con|que|tu',
    nounFirst: true,
    of: 'de|para|a(?= (?:es[et][ae]?|la) )',
    this: 'es[et][ae]?',
    the: 'la|el|al|del',
    thread: 'thread|hilo|conversacion|chat',
    called:
      'a|por|como|para|ahora|de (?:nuevo|acuerdo)|en (?:portugues|ingles|espanol|ruso|chino)|\\S+mente|porque|segun|si|pensando',
  },
  {
    rename: 'переимен\\S+',
    change: '(?:обнов|измен|поменя|смен|исправ|улучш|зада|постав|созда|придума|сгенерир|да)\\S+',
    names: 'имя|названи\\S+|заголов\\S+|т[еэ]г\\S*|метк\\S+',
    a: '\\S+[еиоы]е',
    and: 'и|,',
    away: 'во?|на|об?|из|со?|для|к|что|сво\\S+',
    of: 'для',
    this: 'эт\\S+|наш\\S*',
    the: '',
    thread: '(?:чат|бесед|диалог|разговор|тред|ветк)\\S{0,2}',
    called: 'во?|на|по(?:\\S*[ежчшщ]е)?|как|\\S+чески|потому|если|пожалуиста',
  },
]

/** People may describe the new name: "in three words", "com um emoji". */
const WITH = '(?:com|em|with|in|con|en|со?|в|из)'
const PARTS = 'palavras?|palabras?|words?|слов\\S*|emojis?|эмодзи'

const requestPattern = ({
  rename,
  change,
  names,
  a,
  and,
  away,
  nounFirst,
  of,
  this: near,
  the,
  thread,
  called,
}: Phrasing) => {
  const word = `(?!(?:${names}|${and}|${away}) )\\S+ `
  const describedName = `(?:${word}){0,3}(?:${names}) `
  const adjectives = nounFirst ? `(?:(?:${word}){1,2}(?:(?:${and}) ${word})?)?` : ''
  const thisThread = `(?:(?:${near}|${the}) )?(?:${thread}) `
  const end = `(?=$|(?:,|${called}|${WITH} (?:\\S+ ){0,3}(?:${names}|${PARTS})) )`
  const otherNames = `(?:(?:${and}) ${describedName}){0,2}${adjectives}`
  const nameList = `${describedName}${otherNames}`
  const threadFirst = `${thisThread}(?:(?:${a}) (?:${word}){0,2})?(?:${names}) ${otherNames}(?:${end}|(?=que |that ))`
  return `(?:${rename}) ${thisThread}${end}|(?:${change}) (?:${nameList}(?:(?:${of}) )?${thisThread}${end}|(?:(?:${of}) )?${threadFirst})`
}

/** Chinese puts no spaces between its words. */
const chinesePattern = () => {
  const thisThread = '(?:这个|这段|这|此|本|当前)(?:对话|会话|聊天|话题|线程)'
  const name = '(?:名字|名称|标题|标签)'
  const names = `${name}(?:[和与及]${name})?`
  const end = '(?=[\\s为成叫作吧吗好让])'
  const rename = '(?:重命名|重新命名|改名|改个名)'
  const change = '(?:更改|修改|更新|更换|换|改|优化|完善|调整|生成|创建|设置|起|取)'
  return `(?:请|麻烦|帮我|你?能不能|你?可以|你?能|现在)*(?:${rename}(?:一下)?${thisThread}${end}|${change}(?:一下)?${thisThread}的?${names}${end}|[把将给为]${thisThread}(?:的?${names}${change}|${rename}|${change}\\S{0,6}${names}${end}))`
}

const RENAME_REQUEST = new RegExp(`^(?:de )?(?:${[...PHRASINGS.map(requestPattern), chinesePattern()].join('|')})`)

/** Finds a new name by its capital letter: "rename this chat Holidays", but not "this chat app". */
const NEW_NAME = /(?<=(?:this (?:thread|conversation|chat)|name|title|имя|название) )(?=\p{Lu})/gu

/** In characters. Longer prompts ask for more than new names. */
const MAX_REQUEST_CHARS = 200

/** Whether a prompt asks for another name or other tags of the thread that it is written in, in any of our languages. */
export const isThreadMetaRequest = (text: string) => {
  if (text.length > MAX_REQUEST_CHARS) return false
  const words = wordsOf(text.replace(NEW_NAME, ', '))
  const start = words.findIndex(word => word !== ',' && !POLITE.has(word))
  return start >= 0 && RENAME_REQUEST.test(`${words.slice(start).join(' ')} `)
}
