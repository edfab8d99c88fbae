const PRIMES: number[] = []
for (let n = 2; PRIMES.length < 64; n++) if (PRIMES.every(prime => n % prime)) PRIMES.push(n)

/** The first 32 bits of the fraction of each prime's square or cube root. */
const rootsOf = (primes: number[], power: number) =>
  Int32Array.from(primes, prime => (prime ** (1 / power) % 1) * 2 ** 32)

const START = rootsOf(PRIMES.slice(0, 8), 2)
const ROUNDS = rootsOf(PRIMES, 3)

const rotate = (word: number, by: number) => (word >>> by) | (word << (32 - by))

/** SHA-256 as hex. The browser's own function is asynchronous, and can't be used while drawing. */
export const sha256 = (content: string | Uint8Array): string => {
  const bytes = typeof content === 'string' ? new TextEncoder().encode(content) : content
  const { length } = bytes
  const blocks = new DataView(new ArrayBuffer(((length + 8) >> 6) * 64 + 64))
  new Uint8Array(blocks.buffer).set(bytes)
  blocks.setUint8(length, 0x80)
  blocks.setBigUint64(blocks.byteLength - 8, BigInt(length * 8))
  const state = START.slice()
  const words = new Int32Array(64)
  for (let block = 0; block < blocks.byteLength; block += 64) {
    let [a, b, c, d, e, f, g, h] = state
    for (let at = 0; at < 64; at++) {
      if (at < 16) words[at] = blocks.getInt32(block + at * 4)
      else {
        const [early, late] = [words[at - 15], words[at - 2]]
        words[at] =
          words[at - 16] +
          (rotate(early, 7) ^ rotate(early, 18) ^ (early >>> 3)) +
          words[at - 7] +
          (rotate(late, 17) ^ rotate(late, 19) ^ (late >>> 10))
      }
      const temp1 = h + (rotate(e, 6) ^ rotate(e, 11) ^ rotate(e, 25)) + ((e & f) ^ (~e & g)) + ROUNDS[at] + words[at]
      const temp2 = (rotate(a, 2) ^ rotate(a, 13) ^ rotate(a, 22)) + ((a & b) ^ (a & c) ^ (b & c))
      ;[h, g, f, e, d, c, b, a] = [g, f, e, (d + temp1) | 0, c, b, a, (temp1 + temp2) | 0]
    }
    for (const [at, word] of [a, b, c, d, e, f, g, h].entries()) state[at] += word
  }
  return Array.from(state, word => (word >>> 0).toString(16).padStart(8, '0')).join('')
}
