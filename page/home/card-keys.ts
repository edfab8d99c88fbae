const DIRECTIONS: Record<string, [across: number, down: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

/** The direction of an arrow key. Undefined for shortcuts, and while an input method is composing. */
const directionOf = (event: KeyboardEvent) =>
  event.isComposing || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey
    ? undefined
    : DIRECTIONS[event.key]

const goTo = (next: HTMLElement | undefined, event: KeyboardEvent) => {
  if (!next) return
  event.preventDefault()
  next.focus()
}

const edge = (one: HTMLElement) => one.getBoundingClientRect().right

const cardButtons = () => [...document.querySelectorAll<HTMLElement>('.card .continue-btn')]

/** Moves the focus from the search field to the first card that was found. */
export const focusFirstCard = (event: KeyboardEvent) => {
  if (directionOf(event)?.[1] === 1) goTo(cardButtons()[0], event)
}

/** Moves the focus from one card's main button to the next one's, past all other controls on them. */
export const focusNextCard = (event: KeyboardEvent) => {
  const direction = directionOf(event)
  if (!direction) return
  const [across, down] = direction
  const current = event.currentTarget as HTMLElement
  const buttons = across + down > 0 ? cardButtons() : cardButtons().reverse()
  const next = buttons.slice(buttons.indexOf(current) + 1).find(one => across || edge(one) === edge(current))
  goTo(next, event)
}

/** Whether an arrow key has nothing left to do in a text: the caret is at this end of it, or all of it is selected. */
const isCaretAtEnd = ({ textContent }: HTMLElement, across: number) => {
  const selection = getSelection()!
  if (!selection.isCollapsed) return selection.toString() === textContent
  return selection.focusOffset === (across < 0 ? 0 : textContent!.length)
}

/** Arrow keys lead through a row of small controls, of which the Tab key reaches only one. */
export const focusAlongRow = (event: KeyboardEvent) => {
  const across = directionOf(event)?.[0]
  const current = event.target as HTMLElement
  if (!across || (current.isContentEditable && !isCaretAtEnd(current, across))) return
  const controls = [
    ...(event.currentTarget as Element).querySelectorAll<HTMLElement>('button:not(.delete-tag), .tag-text'),
  ]
  // The buttons of a card are laid out from right to left.
  if (edge(controls[0]) > edge(controls.at(-1)!)) controls.reverse()
  goTo(controls[controls.indexOf(current) + across], event)
}
