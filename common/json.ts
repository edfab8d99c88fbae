/** What a text says as JSON; undefined for what is none. Whoever reads words of others checks what it takes of it. */
export const parsed = <Value = unknown>(text?: string | null): Value | undefined => {
  try {
    return JSON.parse(text ?? '')
  } catch {
    return undefined
  }
}

/** The record in a model's answer, whatever stands around it; undefined when there is none. */
export const jsonIn = (answer: string) =>
  parsed<Record<string, unknown>>(answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1))
