const numbersOf = (version: string) => version.split('.').map(part => Number(part) || 0)

/** Whether a version such as 1.5.10 comes after another one. Only its first three numbers count. */
export const isNewer = (version: string, other: string) => {
  const [numbers, otherNumbers] = [numbersOf(version), numbersOf(other)]
  const at = [0, 1, 2].find(at => (numbers[at] ?? 0) !== (otherNumbers[at] ?? 0))
  return at !== undefined && (numbers[at] ?? 0) > (otherNumbers[at] ?? 0)
}
