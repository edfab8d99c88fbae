/** What a picture becomes: a JPEG whose longer side has at most so many pixels, or a square that it fills. */
interface Wanted {
  side: number
  quality: number
  isSquare?: boolean
}

/** A smaller copy of a picture that the browser can show, whatever its format. Rejects for a file that is none. */
export const smallerPicture = async (file: Blob, { side, quality, isSquare }: Wanted): Promise<Blob> => {
  const picture = new Image()
  picture.src = URL.createObjectURL(file)
  try {
    await picture.decode()
    const { naturalWidth, naturalHeight } = picture
    const scale = isSquare
      ? side / Math.min(naturalWidth, naturalHeight)
      : Math.min(1, side / Math.max(naturalWidth, naturalHeight))
    const [width, height] = [naturalWidth, naturalHeight].map(length => Math.max(1, Math.round(length * scale)))
    const canvas = isSquare ? new OffscreenCanvas(side, side) : new OffscreenCanvas(width, height)
    const drawing = canvas.getContext('2d')!
    // A JPEG has no clear places: they would turn black, and a dark logo with them.
    drawing.fillStyle = '#fff'
    drawing.fillRect(0, 0, canvas.width, canvas.height)
    // Of a square, the longer side loses equal parts at both ends.
    drawing.drawImage(picture, (canvas.width - width) / 2, (canvas.height - height) / 2, width, height)
    return await canvas.convertToBlob({ type: 'image/jpeg', quality })
  } finally {
    URL.revokeObjectURL(picture.src)
  }
}

/** Every API takes these, up to this size; models make larger ones smaller themselves. */
const COMMON = /^image\/(png|jpeg|webp|gif)$/
const LARGEST = 2_000_000

/** A picture as all models take it. */
export const pictureForModels = (file: Blob) =>
  COMMON.test(file.type) && file.size <= LARGEST ? file : smallerPicture(file, { side: 2048, quality: 0.9 })
