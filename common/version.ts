const numbersOf = (version: string) => version.split('.').map(part => Number(part) || 0)

/** Whether a version such as 1.5.10 comes after another one. Only its first three numbers count. */
export const isNewer = (version: string, than: string) => {
  const [ones, others] = [numbersOf(version), numbersOf(than)]
  const at = [0, 1, 2].find(at => (ones[at] ?? 0) !== (others[at] ?? 0))
  return at !== undefined && (ones[at] ?? 0) > (others[at] ?? 0)
}
