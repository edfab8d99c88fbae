/** A request names the thread, what of it to change, and the change. */
const PARTS = [
  /thread|conversa|essa aba|es[st]e chat/,
  /nome|t[ií]tulo|tag|etiqueta/,
  /atualiz|alter|renome|troc|corrig|melhor|defin|ajust|coloc|mud[ae]|ger[ae]|cri[ae]|refa[zç]|d[êe] um/,
]

/** Whether a prompt asks for another name or other tags of the thread that it is written in. */
export const isThreadMetaRequest = (text: string) => PARTS.every(part => part.test(text.toLowerCase()))

/** Whether it can only mean this thread. Other services have conversations, names and tags too. */
export const isAboutHere = (text: string) => /(es[st][ae]|renome\S+ a) (thread|conversa|chat|aba)/i.test(text)
