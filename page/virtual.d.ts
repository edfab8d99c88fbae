/** Drawings of the icons that the page uses, by name. */
declare module 'virtual:icons' {
  const drawings: Record<string, string>
  export default drawings
}

/** The translations of one language, by the Portuguese text. */
declare module 'virtual:words/*' {
  const words: Record<string, string>
  export default words
}

/** How a new thread is called, in every language. */
declare module 'virtual:words/titles' {
  const titles: string[]
  export default titles
}
