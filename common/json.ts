import { newJsonScan } from './json-scan'

/** Parses JSON, and returns undefined if the text isn't valid. The type is a claim: check what comes from outside. */
export const parseJson = <Value = unknown>(text?: string | null): Value | undefined => {
  try {
    return JSON.parse(text ?? '')
  } catch {
    return undefined
  }
}

/** The longest text between a bracket and the one that closes it. */
const longestObjectIn = (text: string) => {
  let longest = ''
  for (let at = text.indexOf('{'); at >= 0; at = text.indexOf('{', at)) {
    const start = at
    const scan = newJsonScan()
    do scan.add(text[at++])
    while (scan.depth && at < text.length)
    if (at - start > longest.length) longest = text.slice(start, at)
  }
  return longest
}

/** Parses what a model wrote as JSON, despite trailing commas and raw line breaks. */
const parseLoosely = (json: string) => {
  const withoutTrailingCommas = json.replace(/,(?=[ \t\r\n]*[}\]])/g, '')
  return [json, withoutTrailingCommas, withoutTrailingCommas.replace(/[\r\n\t]/g, ' ')]
    .map(text => parseJson<Record<string, unknown>>(text))
    .find(Boolean)
}

/** Finds the JSON object in a model's answer, despite fences and remarks around it. Undefined if there is none. */
export const jsonIn = (answer: string) =>
  parseLoosely(answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1)) ?? parseLoosely(longestObjectIn(answer))
