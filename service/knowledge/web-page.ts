import { promisify } from 'node:util'
import { brotliDecompress, gunzip, inflate } from 'node:zlib'
import { Refusal } from '../api/refusal'
import { type OutsideFetch, readBytes } from '../models/outside-fetch'

const MAX_BYTES = 10 * 1024 * 1024

const tooLarge = () => new Refusal(400, 'A página é grande demais: o limite é 10 MB.')

const HEADERS = {
  Accept: 'text/html,application/xhtml+xml,application/pdf,text/*;q=0.9,*/*;q=0.5',
  'Accept-Encoding': 'identity',
  // Many sites refuse requests without a user agent.
  'User-Agent': 'Mozilla/5.0 (compatible; Velmora)',
}

const notOpened = () => new Refusal(400, 'A página não pôde ser aberta. Confira o endereço e tente de novo.')

const DECOMPRESS = new Map([
  ['gzip', promisify(gunzip)],
  ['deflate', promisify(inflate)],
  ['br', promisify(brotliDecompress)],
])

/** Some servers only have a compressed copy of a page, and send it whatever the request accepts. */
const decompressed = async (bytes: Buffer, encoding = '') => {
  const decompress = DECOMPRESS.get(encoding.toLowerCase())
  if (!decompress) return bytes
  return decompress(bytes, { maxOutputLength: MAX_BYTES }).catch(error => {
    throw error.code === 'ERR_BUFFER_TOO_LARGE' ? tooLarge() : notOpened()
  })
}

/** Fetches the page or file at an address that a person typed. Whether it may be in a private network is up to `outside`. */
export const fetchPage = async (outside: OutsideFetch, address: string, signal: AbortSignal) => {
  const url = URL.canParse(address) ? new URL(address) : null
  if (!url || !/^https?:$/.test(url.protocol) || url.username) {
    throw new Refusal(400, 'URL inválida. Cole um endereço http/https completo.')
  }
  try {
    const request = {
      method: 'GET',
      silenceTimeoutMs: 15_000,
      timeoutMs: 60_000,
      anyHost: true,
      headers: HEADERS,
      signal,
    } as const
    const answer = await outside(url.href, request)
    const status = answer.statusCode!
    if (status < 200 || status >= 300) {
      answer.destroy()
      throw new Refusal(400, 'A página respondeu com um erro ({status}).', { status })
    }
    const bytes = await readBytes(answer, MAX_BYTES, tooLarge)
    const content = await decompressed(bytes, answer.headers['content-encoding'])
    return { bytes: new Uint8Array(content), type: answer.headers['content-type'] ?? '' }
  } catch (error) {
    // The errors of `outside` speak of a model API, which would puzzle people who typed the address of a page.
    throw error instanceof Refusal && error.status === 424 ? notOpened() : error
  }
}
