/** What a text says as JSON; undefined for what is none. Whoever reads words of others checks what it takes of it. */
export const parsed = <Value = unknown>(text?: string | null): Value | undefined => {
  try {
    return JSON.parse(text ?? '')
  } catch {
    return undefined
  }
}

/**
 * The record in a model's answer, whatever fence or remark stands around it, with the slips mended that models make in JSON;
 * undefined when there is none.
 */
export const jsonIn = (answer: string) => {
  const json = answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1)
  const closed = json.replace(/,(?=[ \t\r\n]*[}\]])/g, '')
  return [json, closed, closed.replace(/[\r\n\t]/g, ' ')]
    .map(text => parsed<Record<string, unknown>>(text))
    .find(Boolean)
}
