/** The picture formats that all browsers and model APIs know, by their first bytes. */
const FORMATS: [type: string, begin: RegExp][] = [
  ['image/png', /^\x89PNG/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/webp', /^RIFF....WEBP/s],
  ['image/gif', /^GIF8/],
]

/** The type of a picture in one of the common formats. What a file's name or a server says of it may be wrong. */
export const pictureTypeOf = (bytes: Uint8Array) => {
  const begin = String.fromCharCode(...bytes.subarray(0, 12))
  return FORMATS.find(([, mark]) => mark.test(begin))?.[0]
}
