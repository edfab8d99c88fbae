/** Divides `most` among items that want `sizes`. What small items leave over goes to the larger ones. */
export const sharesOf = (sizes: number[], most: number) => {
  const shares = [...sizes]
  let left = most
  const bySize = [...sizes.keys()].sort((one, other) => sizes[one] - sizes[other])
  for (const [done, at] of bySize.entries()) {
    shares[at] = Math.min(sizes[at], Math.floor(left / (sizes.length - done)))
    left -= shares[at]
  }
  return shares
}
