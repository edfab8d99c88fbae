import DOMPurify from 'dompurify'
import { iconText } from '../kernel/icon'
import { iconeLucide } from '../kernel/icon-names'

const purifier = DOMPurify()
purifier.addHook('afterSanitizeAttributes', element => {
  if (element.tagName !== 'A') return
  element.setAttribute('target', '_blank')
  element.setAttribute('rel', 'noopener noreferrer')
})

/** Draws the icons of older cards, which stand there as names: those of the set, or the classes of the one before it. */
const drawIcons = (card: ParentNode) => {
  for (const place of card.querySelectorAll<HTMLElement>('i[data-lucide], i[class*="fa-"]')) {
    const classes = [...place.classList]
    const name = place.dataset.lucide ?? classes.find(one => /^fa-(?!fw$|spin$)/.test(one))
    if (!name) continue
    place.innerHTML = iconText(iconeLucide(name))
    const drawing = place.firstElementChild!
    if (classes.includes('fa-spin')) drawing.classList.add('ic-spin')
    drawing.classList.add(...classes.filter(one => !/^fa([srb]|-.*)$/.test(one)))
    place.replaceWith(drawing)
  }
}

/** The markup of a card without anything that runs, and without elements that could pass for one of the page's own. */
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
