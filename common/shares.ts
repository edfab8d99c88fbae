/** What each may have of something that is less than all want: what a small one leaves goes to the larger ones. */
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
