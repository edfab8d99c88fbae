const [QUOTE, BACKSLASH, COMMA, LIST, MAP] = Buffer.from('"\\,[{')

/** Whether a JSON text holds more values than this. It is asked before the text is read, which takes its time for each. */
export const holdsMore = (json: string, most: number): boolean => {
  let values = 0
  let inText = false
  for (let at = 0; at < json.length && values <= most; at++) {
    const sign = json.charCodeAt(at)
    if (sign === QUOTE) inText = !inText
    else if (inText) at += Number(sign === BACKSLASH)
    else if (sign === COMMA || sign === LIST || sign === MAP) values++
  }
  return values > most
}

/** More than any answer of a service outside has. */
const MOST = 100_000

/** What others answered; undefined for what is no JSON, or has values without end. */
export const readJson = (text: string): unknown => {
  if (holdsMore(text, MOST)) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
