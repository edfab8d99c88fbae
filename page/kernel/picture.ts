import { pictureTypeOf } from '../../common/picture-type'

/** A JPEG whose longer side has at most `side` pixels, or one that is cropped to a square of that size. */
interface JpegOptions {
  side: number
  quality: number
  isSquare?: boolean
}

/**
 * A smaller copy of any picture that the browser can show. Rejects for other files. A vector drawing gets the full size: many name
 * none, and browsers then show them so small that their text can't be read.
 */
export const smallerPicture = async (file: Blob, { side, quality, isSquare }: JpegOptions): Promise<Blob> => {
  const picture = new Image()
  picture.src = URL.createObjectURL(file)
  try {
    await picture.decode()
    const { naturalWidth, naturalHeight } = picture
    const largest = file.type === 'image/svg+xml' ? Number.POSITIVE_INFINITY : 1
    const scale = isSquare
      ? side / Math.min(naturalWidth, naturalHeight)
      : Math.min(largest, side / Math.max(naturalWidth, naturalHeight))
    const [width, height] = [naturalWidth, naturalHeight].map(length => Math.max(1, Math.round(length * scale)))
    const canvas = isSquare ? new OffscreenCanvas(side, side) : new OffscreenCanvas(width, height)
    const drawing = canvas.getContext('2d')!
    // A JPEG can't be transparent: clear areas would turn black, and a dark logo with them.
    drawing.fillStyle = '#fff'
    drawing.fillRect(0, 0, canvas.width, canvas.height)
    // For a square, the longer side is cropped equally at both ends.
    drawing.drawImage(picture, (canvas.width - width) / 2, (canvas.height - height) / 2, width, height)
    return await canvas.convertToBlob({ type: 'image/jpeg', quality })
  } finally {
    URL.revokeObjectURL(picture.src)
  }
}

/** Every model API accepts the common formats up to this size in bytes. Pixels aren't limited: the models scale pictures down. */
const MAX_BYTES = 2_000_000

/** The beginning of a photo whose EXIF data says that it has to be turned: 274 is the number of that field, and 1 means upright. */
const TURNED = /Exif\0\0(?:MM.*?\x01\x12\0\x03\0\0\0\x01\0[\x02-\x08]|II.*?\x12\x01\x03\0\x01\0\0\0[\x02-\x08]\0)/s

/**
 * The picture itself if every model API accepts it and sees it as people do, or else a smaller JPEG. Its type is that of its bytes:
 * APIs refuse a picture whose name ends in .jpg although it is a WebP, as many from the web are. Many models ignore EXIF data, and
 * would see a photo from a phone lying on its side.
 */
export const pictureForModels = async (file: Blob): Promise<Blob> => {
  const begin = new Uint8Array(await file.slice(0, 1000).arrayBuffer())
  const type = pictureTypeOf(begin)
  return type && file.size <= MAX_BYTES && !TURNED.test(String.fromCharCode(...begin))
    ? new Blob([file], { type })
    : smallerPicture(file, { side: 2048, quality: 0.9 })
}
