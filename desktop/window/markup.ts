/** HTML that needs no more escaping. */
export interface Markup {
  markup: string
}

type Value = string | number | Markup | Markup[]

const htmlOf = (value: Value): string =>
  Array.isArray(value)
    ? value.map(htmlOf).join('')
    : typeof value === 'object'
      ? value.markup
      : `${value}`.replace(/[&<>"]/g, character => `&#${character.charCodeAt(0)};`)

/** A template tag that escapes its values, since strangers choose some of them. */
export const markup = (strings: TemplateStringsArray, ...values: Value[]): Markup => ({
  markup: String.raw({ raw: strings }, ...values.map(htmlOf)),
})
