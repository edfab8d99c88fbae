import { noChange, nothing } from 'lit-html'
import { AsyncDirective, directive } from 'lit-html/async-directive.js'
import type { ElementPart } from 'lit-html/directive.js'
import { draw } from '../kernel/markup'

let watcher: IntersectionObserver | undefined
const watched = new WeakMap<Element, Near>()

const watch = (element: Element, near: Near) => {
  const root = element.closest('.scroller')
  if (watcher?.root !== root) {
    watcher = new IntersectionObserver(
      entries => {
        for (const { target, isIntersecting } of entries) watched.get(target)?.move(isIntersecting)
      },
      { root, rootMargin: '900px 0px' },
    )
  }
  watched.set(element, near)
  watcher.observe(element)
}

/**
 * Draws what stands in an element only while the element is near the screen: `<div ${whenNear(view, atOnce)}>`, inside a
 * `.scroller`. A far one is empty, and its style gives it the room that it takes. What is being typed in stays.
 */
class Near extends AsyncDirective {
  private element?: HTMLElement
  private near = false
  private view: () => unknown = () => nothing

  render(..._: [view: () => unknown, atOnce: boolean]) {
    return noChange
  }

  override update({ element }: ElementPart, [view, atOnce]: [() => unknown, boolean]) {
    this.view = view
    if (!this.element) {
      this.element = element as HTMLElement
      this.near = atOnce
      // The scroller around it stands in the page only after this drawing.
      queueMicrotask(() => this.isConnected && watch(element, this))
    }
    this.show()
    return noChange
  }

  move(near: boolean) {
    if (near === this.near || (!near && this.element!.contains(document.activeElement))) return
    this.near = near
    this.show()
  }

  private show() {
    draw(this.element!, this.near ? this.view() : nothing)
  }

  override disconnected() {
    if (this.element) watcher?.unobserve(this.element)
  }
}
export const whenNear = directive(Near)
