/** `[[ACAO:id::argument]]`, also with blanks between its parts. */
const MARKER = /\[\[\s*ACAO\s*:\s*([\w-]+)\s*(?:::([\s\S]*?))?\s*\]\]/g

export interface Marked {
  id: string
  args: string[]
}

/** What people read of an answer, and the actions that it asks for. A marker that is still arriving shows nothing of itself. */
export const extrairAcoes = (raw: string): { texto: string; acoes: Marked[] } => {
  const acoes: Marked[] = []
  const texto = raw
    .replace(MARKER, (_, id: string, args?: string) => {
      acoes.push({ id, args: args ? args.split('::').map(one => one.trim()) : [] })
      return ''
    })
    .replace(/\[\[ACAO:[\s\S]*$/, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  return { texto, acoes }
}

/** What others wrote can't ask for actions, also when the model repeats it. */
export const withoutActions = (text: string) => text.replace(/\[+(?=\[\s*ACAO)/gi, '')

const OPENERS = "vou|irei|deixa eu|deixa-me|i will|i'll|voy a"
const DEEDS =
  'busca|pesquis|procurar|ativar|ligar|criar|enviar|gerar|abrir|analisar|mover|adicionar|remover|resumir|usar|verificar|' +
  'imagem|imagens|creat|send|generat|open|mov|add|remov|search|turn|crear|activar|generar|añadir'
const PROMISE = new RegExp(`(?:^|[\\s.,!?])(?:${OPENERS})[\\s\\S]{0,90}(?:${DEEDS})`, 'i')

/** Whether a short answer says that it does something. Without a marker, nothing comes of it. */
export const promessaSemAcao = (texto: string) => texto.length <= 600 && PROMISE.test(texto)
