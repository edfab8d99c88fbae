/** Small letters without accents, and signs as words of their own. */
const wordsOf = (text: string) =>
  text
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\p{M}'’]/gu, '')
    .replace(/[^\p{L}\p{N}\s]+/gu, ' , ')
    .trim()
    .split(/\s+/)

/** What people say before they say what they want. */
const POLITE = new Set(
  wordsOf(`
    oi olá ok legal ótimo obrigado obrigada agora então por favor você vc pode poderia consegue quero queria gostaria
    preciso que me só
    hi hey great thanks now then so please can could would you i want like need to lets just
    hola genial gracias ahora entonces puedes podrías quiero quisiera necesito ya solo
    привет отлично спасибо теперь тогда пожалуйста можешь можете мог бы хочу нужно надо чтобы ты вы мне`),
)

/** How a language asks for other names of a thread: patterns of whole words, as `wordsOf` gives them. */
interface Speech {
  rename: string
  change: string
  names: string
  and: string
  /** What leads on to something else, whose name it is then. */
  away: string
  /** What ties the names to the thread. */
  of: string
  this: string
  /** The thread is this one too, unless more is said of it than how it should be called. */
  the: string
  thread: string
  called: string
}

const SPEECHES: Speech[] = [
  {
    rename: 'renome\\S+',
    change:
      '(?:atualiz|alter|tro[cq]|corri[gj]|defin|ajust|colo[cq]|refa)\\S+|(?:melhor|mud|ger|cri)(?:e|a|ar)|de|da|dar',
    names: 'nomes?|titulos?|tags?|etiquetas?',
    and: 'e|,',
    away: 'aos?|[dn][ao]s?|de|em|[dn]?es[st][ae]|por|para|pra|com|que',
    of: 'para|pra|a',
    this: 'd?es[st][ae]',
    the: '[ao]|d[ao]|ao',
    thread: 'thread|conversa|chat|aba',
    called: 'para|pra|por|focando|pensando',
  },
  {
    rename: 'rename|retitle|retag',
    change: 'update|change|alter|swap|fix|correct|improve|set|adjust|make|generate|create|redo|give|edit',
    names: 'names?|titles?|tags?',
    and: 'and|,',
    away: 'of|for|to|in|on|from|with|that|as',
    of: 'of|for|to|on',
    this: 'this|our|my',
    the: 'the',
    thread: '(?:thread|conversation|chat)s?',
    called: 'to|into|as|by|focusing|please',
  },
  {
    rename: 'renombr\\S+',
    change:
      '(?:actualiz|alter|cambi|corri[gj]|defin|ajust|gener|reha[cz])\\S+|(?:mejor|cre)(?:e|a|ar)|pon(?:le|er|ga)?|da(?:le|r)?',
    names: 'nombres?|titulos?|tags?|etiquetas?',
    and: 'y|,',
    away: 'al?|del?|en|por|para|con|que',
    of: 'de|para|a',
    this: 'es[et][ae]?',
    the: 'la|el|al|del',
    thread: 'thread|hilo|conversacion|chat',
    called: 'a|por|como|para|pensando',
  },
  {
    rename: 'переимен\\S+',
    change: '(?:обнов|измен|поменя|смен|исправ|улучш|зада|постав|созда|придума|сгенерир|да)\\S+',
    names: 'имя|названи\\S+|заголов\\S+|т[еэ]г\\S*|метк\\S+',
    and: 'и|,',
    away: 'во?|на|об?|из|со?|для|к|что',
    of: 'для',
    this: 'эт\\S+|наш\\S*',
    the: '',
    thread: '(?:чат|бесед|диалог|разговор|тред|ветк)\\S*',
    called: 'в|на|по|как|пожалуиста',
  },
]

const wish = ({ rename, change, names, and, away, of, this: near, the, thread, called }: Speech) => {
  const word = `(?!(?:${names}|${and}|${away}) )\\S+ `
  const named = `(?:${word}){0,3}(?:${names}) `
  const how = `(?:(?:${word}){1,2}(?:(?:${and}) ${word})?)?`
  const here = `(?:(?:${near}) (?:${thread}) |(?:(?:${the}) )?(?:${thread}) (?=$|(?:,|${called}) ))`
  const list = `${named}(?:(?:${and}) ${named}){0,2}${how}`
  const given = `(?:(?:${near}|${the}) )?(?:${thread}) ${named}`
  return `(?:${rename}) ${here}|(?:${change}) (?:${list}(?:(?:${of}) )?${here}|(?:(?:${of}) )?${given})`
}

/** Chinese puts no spaces between its words. */
const chinese = () => {
  const here = '(?:这个|这段|这|此|本|当前)(?:对话|会话|聊天|线程)'
  const names = '(?:名字|名称|标题|标签)'
  const rename = '(?:重命名|重新命名|改名|改个名)'
  const change = '(?:更改|修改|更新|更换|换|改|优化|完善|调整|生成|创建|设置|起|取)'
  return `(?:请|麻烦|帮我|你?能不能|你?可以|你?能|现在)*(?:${rename}(?:一下)?${here}|${change}(?:一下)?${here}的?${names}|[把将给为]${here}(?:的?${names}${change}|${rename}|${change}\\S{0,6}${names}))`
}

const WISH = new RegExp(`^(?:de )?(?:${[...SPEECHES.map(wish), chinese()].join('|')})`)

/** Longer prompts want more than that. */
const LONGEST = 200

/** Whether a prompt asks for another name or other tags of the thread that it is written in, in any of our languages. */
export const isThreadMetaRequest = (text: string) => {
  if (text.length > LONGEST) return false
  const words = wordsOf(text)
  const begin = words.findIndex(word => word !== ',' && !POLITE.has(word))
  return begin >= 0 && WISH.test(`${words.slice(begin).join(' ')} `)
}
