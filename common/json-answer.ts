/** The record in a model's answer, whatever stands around it; null when there is none. */
export const jsonIn = (answer: string): Record<string, unknown> | null => {
  try {
    return JSON.parse(answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1))
  } catch {
    return null
  }
}
