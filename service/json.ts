const [QUOTE, BACKSLASH, COMMA, LIST, MAP] = Buffer.from('"\\,[{')

/** Where the text that begins here ends: at the next quote that isn't part of it. */
const endOfText = (json: string, begin: number) => {
  for (let end = begin; ; ) {
    end = json.indexOf('"', end + 1)
    if (end < 0) return json.length
    let slashes = 0
    while (json.charCodeAt(end - 1 - slashes) === BACKSLASH) slashes++
    if (slashes % 2 === 0) return end
  }
}

/** Whether a JSON text holds more values than this. It is asked before the text is read, which takes its time for each. */
export const holdsMore = (json: string, most: number): boolean => {
  let values = 0
  for (let at = 0; at < json.length && values <= most; at++) {
    const sign = json.charCodeAt(at)
    if (sign === QUOTE) at = endOfText(json, at)
    else if (sign === COMMA || sign === LIST || sign === MAP) values++
  }
  return values > most
}

/** More than any answer of a service outside has. */
const MOST = 100_000

/** Undefined for what is no JSON. */
export const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** What others answered; undefined for what is no JSON, or has values without end. */
export const readJson = (text: string): unknown => (holdsMore(text, MOST) ? undefined : parsed(text))
