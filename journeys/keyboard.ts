import type { Page } from 'playwright-core'
import { nextFrame } from './kit'

/**
 * Records in `window.heard` what a screen reader would announce: changes in live regions that existed before, and new alerts.
 * Anything inert, hidden or below a dialog is left out.
 */
const recordAnnouncements = () => {
  const heard: string[] = []
  Object.assign(window, { heard })
  const closest = (node: Node, selector: string): Element | null => {
    for (let ancestor: Node | null = node; ancestor; ancestor = ancestor.parentNode ?? (ancestor as ShadowRoot).host) {
      if (ancestor instanceof Element && ancestor.matches(selector)) return ancestor
    }
    return null
  }
  const isCovered = (node: Node) => {
    const dialogs = [...document.querySelectorAll('dialog:modal')]
    return (
      !!closest(node, '[inert], [hidden]') || (dialogs.length > 0 && closest(node, 'dialog:modal') !== dialogs.at(-1))
    )
  }
  const announce = (node: Node) => {
    const text = node.textContent?.replace(/\s+/g, ' ').trim()
    if (text && !isCovered(node)) heard.push(text)
  }
  const region = '[aria-live]:not([aria-live=off]), [role=status], [role=alert], [role=log]'
  const observe = (root: Node) =>
    new MutationObserver(changes => {
      for (const { type, target, addedNodes } of changes) {
        if (closest(target, region)) for (const node of type === 'characterData' ? [target] : addedNodes) announce(node)
        else
          for (const node of addedNodes) {
            if (!(node instanceof Element)) continue
            for (const alert of [node, ...node.querySelectorAll('*')])
              if (alert.matches('[role=alert]')) announce(alert)
          }
      }
    }).observe(root, { childList: true, subtree: true, characterData: true })
  observe(document)
  const attach = Element.prototype.attachShadow
  Element.prototype.attachShadow = function (options) {
    const root = attach.call(this, options)
    observe(root)
    return root
  }
}

/** A person who uses the page by keyboard and with a screen reader. */
export const byKeyboard = async (page: Page) => {
  await page.addInitScript(recordAnnouncements)
  if (page.url() !== 'about:blank') await page.reload()
  const { keyboard } = page
  /** The accessible name of the focused element. */
  const focusedName = () =>
    page.evaluate(() => {
      let element = document.activeElement as HTMLInputElement | null
      while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement as HTMLInputElement
      if (!element || element === document.body) return ''
      const name = element.getAttribute('aria-label') ?? (element.labels?.[0] ?? element).textContent ?? ''
      return name.replace(/\s+/g, ' ').trim()
    })
  /** Moves the focus by Tab, or by another key, until it is on the element with this name. */
  const reach = async (name: string | RegExp, moveKey = 'Tab') => {
    const passedBy: string[] = []
    for (let steps = 0; steps < 120; steps++) {
      await nextFrame(page)
      const at = await focusedName()
      if (typeof name === 'string' ? at === name : name.test(at)) return
      passedBy.push(at)
      await keyboard.press(moveKey)
    }
    throw new Error(`The Tab key doesn't reach ${name}. It came by:\n${passedBy.join('\n')}`)
  }
  return {
    focusedName,
    reach,
    heard: () => page.evaluate(() => (window as unknown as { heard: string[] }).heard),
    async press(name: string | RegExp, moveKey = 'Tab') {
      await reach(name, moveKey)
      // People first hear what has the focus. A second Enter right after it has moved is dropped: see page/kernel/presses.ts.
      await page.waitForTimeout(350)
      await keyboard.press('Enter')
      await nextFrame(page)
    },
    async write(name: string | RegExp, text: string) {
      await reach(name)
      await keyboard.press('ControlOrMeta+a')
      await keyboard.insertText(text)
    },
  }
}
