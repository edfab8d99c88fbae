/** Parses JSON, and returns undefined if the text isn't valid. The type is a claim: check what comes from outside. */
export const parseJson = <Value = unknown>(text?: string | null): Value | undefined => {
  try {
    return JSON.parse(text ?? '')
  } catch {
    return undefined
  }
}

/**
 * Finds the JSON object in a model's answer, despite fences and remarks around it, trailing commas and raw line breaks. Undefined
 * if there is none.
 */
export const jsonIn = (answer: string) => {
  const json = answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1)
  const withoutTrailingCommas = json.replace(/,(?=[ \t\r\n]*[}\]])/g, '')
  return [json, withoutTrailingCommas, withoutTrailingCommas.replace(/[\r\n\t]/g, ' ')]
    .map(text => parseJson<Record<string, unknown>>(text))
    .find(Boolean)
}
