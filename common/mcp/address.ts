const OWN_MACHINE = /^(127\.0\.0\.1|localhost|\[::1\])$/

export const urlOf = (text: string): URL | null => (URL.canParse(text) ? new URL(text) : null)

/** Whether keys may be sent to an address: it uses HTTPS, or is on this machine. */
export const isSafeAddress = (text: unknown): text is string => {
  if (typeof text !== 'string' || /\s/.test(text)) return false
  const url = urlOf(text)
  if (!url || url.username || url.password) return false
  return url.protocol === 'https:' || (url.protocol === 'http:' && OWN_MACHINE.test(url.hostname))
}
