/** The maximum memory of a module, in pages of 64 kB. */
export const maxPages = 32_768

/** Changes a WebAssembly module to import shared memory. Its code lists each import's names, kind, and limits. */
export default function useSharedMemory({ buffer, byteOffset, byteLength }) {
  const code = Buffer.from(buffer, byteOffset, byteLength)
  const reader = new Reader(code)
  while (reader.offset < code.length) {
    const section = code[reader.offset++]
    const start = reader.offset
    const size = reader.readNumber()
    const body = reader.offset
    if (section !== 2) reader.skip(size)
    else {
      for (let count = reader.readNumber(); count; count--) {
        reader.skip(reader.readNumber())
        reader.skip(reader.readNumber())
        const limitsStart = reader.offset + 1
        const minPages = reader.skipImport()
        if (minPages === undefined) continue
        const limits = [3, ...encodeNumber(minPages), ...encodeNumber(maxPages)]
        const length = encodeNumber(size - (reader.offset - limitsStart) + limits.length)
        return Buffer.concat([
          code.subarray(0, start),
          Uint8Array.from(length),
          code.subarray(body, limitsStart),
          Uint8Array.from(limits),
          code.subarray(reader.offset),
        ])
      }
    }
  }
  return code
}

class Reader {
  offset = 8

  constructor(code) {
    this.code = code
  }

  /** Reads a number that is stored in groups of seven bits, the lowest first. */
  readNumber() {
    const byte = this.code[this.offset++]
    return byte < 128 ? byte : (byte & 127) + 128 * this.readNumber()
  }

  skip(length) {
    this.offset += length
  }

  /** Skips an import. If it is memory, returns the minimum number of pages. */
  skipImport() {
    const kind = this.code[this.offset++]
    if (kind === 0) this.readNumber()
    else if (kind === 3) this.skip(2)
    else if (kind === 4) {
      this.skip(1)
      this.readNumber()
    } else {
      if (kind === 1) this.skip(1)
      const hasMaximum = this.readNumber() & 1
      const minPages = this.readNumber()
      if (hasMaximum) this.readNumber()
      if (kind === 2) return minPages
    }
  }
}

function encodeNumber(number) {
  return number < 128 ? [number] : [(number & 127) | 128, ...encodeNumber(number >> 7)]
}
