import DOMPurify from 'dompurify'

const purifier = DOMPurify()
purifier.addHook('afterSanitizeAttributes', element => {
  if (element.tagName !== 'A') return
  element.setAttribute('target', '_blank')
  element.setAttribute('rel', 'noopener noreferrer')
})

/** The markup of a card without anything that runs, and without elements that could pass for one of the page's own. */
export const cleanCard = (markup: string) =>
  purifier.sanitize(markup, {
    USE_PROFILES: { html: true, svg: true },
    FORBID_TAGS: ['style', 'form'],
    FORBID_ATTR: ['id', 'name'],
  })
