/** Divides `total` among items that ask for `sizes`. What the small ones don't need goes to the larger ones. */
export const fairShares = (sizes: number[], total: number) => {
  const shares = [...sizes]
  let remaining = total
  const bySize = [...sizes.keys()].sort((one, other) => sizes[one] - sizes[other])
  for (const [served, at] of bySize.entries()) {
    shares[at] = Math.min(sizes[at], Math.floor(remaining / (sizes.length - served)))
    remaining -= shares[at]
  }
  return shares
}
