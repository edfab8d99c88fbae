/** Whether something from outside is an object with fields: neither a list nor nothing. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  !!value && typeof value === 'object' && !Array.isArray(value)
