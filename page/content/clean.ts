import DOMPurify from 'dompurify'
import { iconHtml } from '../kernel/icon'
import { iconeLucide } from '../kernel/icon-names'

const purifier = DOMPurify()
purifier.addHook('afterSanitizeAttributes', element => {
  if (element.tagName !== 'A') return
  element.setAttribute('target', '_blank')
  element.setAttribute('rel', 'noopener noreferrer')
})

/** Draws the icons of older cards, which hold only their names: of this icon set, or as `fa-` classes of the former one. */
const drawIcons = (card: ParentNode) => {
  for (const placeholder of card.querySelectorAll<HTMLElement>('i[data-lucide], i[class*="fa-"]')) {
    const classes = [...placeholder.classList]
    const name = placeholder.dataset.lucide ?? classes.find(one => /^fa-(?!fw$|spin$)/.test(one))
    if (!name) continue
    placeholder.innerHTML = iconHtml(iconeLucide(name))
    const drawing = placeholder.firstElementChild!
    if (classes.includes('fa-spin')) drawing.classList.add('ic-spin')
    drawing.classList.add(...classes.filter(one => !/^fa([srb]|-.*)$/.test(one)))
    placeholder.replaceWith(drawing)
  }
}

/** Sanitises a card's markup: nothing in it runs, and no element can pass for one of the page's own. */
export const cleanCard = (markup: string) => {
  const card = purifier.sanitize(markup, {
    USE_PROFILES: { html: true, svg: true },
    FORBID_TAGS: ['style', 'form'],
    FORBID_ATTR: ['id', 'name'],
    RETURN_DOM: true,
  })
  if (card) drawIcons(card)
  return card?.innerHTML ?? ''
}
