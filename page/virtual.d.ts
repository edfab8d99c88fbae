/** Drawings of icons by their names: `first` has those of the sign-in, `rest` all others that the page uses. */
declare module 'virtual:icons/*' {
  const drawings: Record<string, string>
  export default drawings
}

/** The translations of one language, by the Portuguese text. */
declare module 'virtual:words/*' {
  const words: Record<string, string>
  export default words
}

/** The title of a new thread, in every language. */
declare module 'virtual:words/titles' {
  const titles: string[]
  export default titles
}
