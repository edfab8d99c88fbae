import './long-lists.css'
import { noChange, nothing } from 'lit-html'
import { AsyncDirective, directive } from 'lit-html/async-directive.js'
import type { ElementPart } from 'lit-html/directive.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { draw, html } from './markup'

const watched = new WeakMap<Element, NearDirective>()
const watchers = new WeakMap<Element, IntersectionObserver>()

/** One observer per scroller, shared by all elements in it. */
const watcherIn = (root: Element) => {
  let watcher = watchers.get(root)
  if (!watcher) {
    const update = (entries: IntersectionObserverEntry[]) => {
      for (const { target, isIntersecting } of entries) watched.get(target)?.setNear(isIntersecting)
    }
    watcher = new IntersectionObserver(update, { root, rootMargin: '900px 0px' })
    watchers.set(root, watcher)
  }
  return watcher
}

/**
 * Draws the content of an element only while it is near the visible area: `<div ${whenNear(view, atOnce)}>`, inside a `.scroller`
 * or a dialog. Otherwise it is empty, and a style has to keep its height. While it has the focus, it isn't emptied. `atOnce`
 * tells whether the first drawing has the content: only after it does the browser report what is near.
 */
class NearDirective extends AsyncDirective {
  private element?: HTMLElement
  private watcher?: IntersectionObserver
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
      // During the first drawing, the scroller around the element isn't in the document yet.
      queueMicrotask(() => this.isConnected && this.watch())
    }
    this.show()
    return noChange
  }

  private watch() {
    const root = this.element!.closest('.scroller, .modal-body')
    if (!root) return
    watched.set(this.element!, this)
    this.watcher = watcherIn(root)
    this.watcher.observe(this.element!)
  }

  setNear(near: boolean) {
    if (near === this.near || (!near && this.element!.contains(document.activeElement))) return
    this.near = near
    this.show()
  }

  private show() {
    draw(this.element!, this.near ? this.view() : nothing)
  }

  override disconnected() {
    this.watcher?.unobserve(this.element!)
  }
}
export const whenNear = directive(NearDirective)

const ROWS_PER_PART = 40

/** Splits a list, which may have thousands of rows, into parts that are drawn only near the visible area. */
const inParts = <T>(items: T[], rows: (group: T[]) => unknown, part: (rows: number, view: unknown) => unknown) =>
  Array.from({ length: Math.ceil(items.length / ROWS_PER_PART) }, (_, at) => {
    const group = items.slice(at * ROWS_PER_PART, (at + 1) * ROWS_PER_PART)
    return part(
      group.length,
      whenNear(() => html`${rows(group)}`, at === 0),
    )
  })

/** A long list, each row a `<li>` of about `height` pixels. */
export const longList = <T>(items: T[], height: number, row: (one: T) => unknown) =>
  inParts(
    items,
    group => group.map(row),
    (rows, view) => html`<ul class="long-list" style="--height: ${rows * height}px" ${view}></ul>`,
  )

/**
 * The rows of a long table. Its style has to set `--row`, the height of each. Each record keeps its own elements: where a click
 * removes a row, the second click of a double click would otherwise press the same button of the next one.
 */
export const longRows = <T>(items: T[], idOf: (one: T) => string, row: (one: T) => unknown) =>
  inParts(
    items,
    group => repeat(group, idOf, row),
    (rows, view) => html`<tbody class="long-list" style="--height: calc(${rows} * var(--row))" ${view}></tbody>`,
  )
