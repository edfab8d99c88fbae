import type { Page } from 'playwright-core'
import { drawn } from './kit'

/**
 * Records in `window.heard` what a screen reader would announce: changes in live regions that existed before, and new alerts.
 * Anything inert, hidden or below a dialog is left out.
 */
const listen = () => {
  const heard: string[] = []
  Object.assign(window, { heard })
  const upTo = (node: Node, selector: string): Element | null => {
    for (let one: Node | null = node; one; one = one.parentNode ?? (one as ShadowRoot).host) {
      if (one instanceof Element && one.matches(selector)) return one
    }
    return null
  }
  const isCovered = (node: Node) => {
    const dialogs = [...document.querySelectorAll('dialog:modal')]
    return !!upTo(node, '[inert], [hidden]') || (dialogs.length > 0 && upTo(node, 'dialog:modal') !== dialogs.at(-1))
  }
  const say = (node: Node) => {
    const text = node.textContent?.replace(/\s+/g, ' ').trim()
    if (text && !isCovered(node)) heard.push(text)
  }
  const region = '[aria-live]:not([aria-live=off]), [role=status], [role=alert], [role=log]'
  const follow = (root: Node) =>
    new MutationObserver(changes => {
      for (const { type, target, addedNodes } of changes) {
        if (upTo(target, region)) for (const node of type === 'characterData' ? [target] : addedNodes) say(node)
        else
          for (const node of addedNodes) {
            if (!(node instanceof Element)) continue
            for (const alert of [node, ...node.querySelectorAll('*')]) if (alert.matches('[role=alert]')) say(alert)
          }
      }
    }).observe(root, { childList: true, subtree: true, characterData: true })
  follow(document)
  const attach = Element.prototype.attachShadow
  Element.prototype.attachShadow = function (how) {
    const root = attach.call(this, how)
    follow(root)
    return root
  }
}

/** A person who uses the page by keyboard and with a screen reader. */
export const byKeyboard = async (page: Page) => {
  await page.addInitScript(listen)
  if (page.url() !== 'about:blank') await page.reload()
  const { keyboard } = page
  /** The accessible name of the focused element. */
  const here = () =>
    page.evaluate(() => {
      let at = document.activeElement as HTMLInputElement | null
      while (at?.shadowRoot?.activeElement) at = at.shadowRoot.activeElement as HTMLInputElement
      if (!at || at === document.body) return ''
      const name = at.getAttribute('aria-label') ?? (at.labels?.[0] ?? at).textContent ?? ''
      return name.replace(/\s+/g, ' ').trim()
    })
  /** Presses Tab until the element with this name has the focus. */
  const reach = async (name: string | RegExp, key = 'Tab') => {
    const passed: string[] = []
    for (let steps = 0; steps < 120; steps++) {
      await drawn(page)
      const at = await here()
      if (typeof name === 'string' ? at === name : name.test(at)) return
      passed.push(at)
      await keyboard.press(key)
    }
    throw new Error(`The Tab key doesn't reach ${name}. It came by:\n${passed.join('\n')}`)
  }
  return {
    here,
    reach,
    heard: () => page.evaluate(() => (window as unknown as { heard: string[] }).heard),
    async press(name: string | RegExp, key = 'Tab') {
      await reach(name, key)
      // People first hear what has the focus. A second Enter right after it has moved is dropped: see page/kernel/presses.ts.
      await page.waitForTimeout(350)
      await keyboard.press('Enter')
      await drawn(page)
    },
    async write(name: string | RegExp, text: string) {
      await reach(name)
      await keyboard.press('ControlOrMeta+a')
      await keyboard.insertText(text)
    },
  }
}
