/** Shows a text that grows in an element. */
export type Renderer = (host: HTMLElement) => (text: string) => void

export const others: Record<'marked' | 'react-markdown' | 'streamdown', Renderer>
