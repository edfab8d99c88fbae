/** Tables of character codes that East Asian PDFs refer to but don't contain. They are part of the page. */
const maps = import.meta.glob<string>('../../../node_modules/pdfjs-dist/cmaps/*.bcmap', {
  eager: true,
  query: '?url',
  import: 'default',
})

/** Loads these tables for the PDF reader. */
export class CharacterMaps {
  async fetch({ filename }: { filename: string }) {
    const [, address] = Object.entries(maps).find(([path]) => path.endsWith(`/${filename}`)) ?? []
    if (!address) throw new Error(`The page ships no ${filename}.`)
    const answer = await fetch(address)
    if (!answer.ok) throw new Error(`${filename}: ${answer.status}`)
    return new Uint8Array(await answer.arrayBuffer())
  }
}
