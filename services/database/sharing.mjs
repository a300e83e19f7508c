/** The maximum memory of a module, in pages of 64 kB. */
export const mostPages = 32_768

/** Changes a WebAssembly module to import shared memory. Its code lists each import's names, kind, and limits. */
export default function sharing({ buffer, byteOffset, byteLength }) {
  const code = Buffer.from(buffer, byteOffset, byteLength)
  const reader = new Reader(code)
  while (reader.at < code.length) {
    const section = code[reader.at++]
    const start = reader.at
    const size = reader.number()
    const body = reader.at
    if (section !== 2) reader.pass(size)
    else {
      for (let count = reader.number(); count; count--) {
        reader.pass(reader.number())
        reader.pass(reader.number())
        const from = reader.at + 1
        const least = reader.passThing()
        if (least === undefined) continue
        const limits = [3, ...write(least), ...write(mostPages)]
        const length = write(size - (reader.at - from) + limits.length)
        return Buffer.concat([
          code.subarray(0, start),
          Uint8Array.from(length),
          code.subarray(body, from),
          Uint8Array.from(limits),
          code.subarray(reader.at),
        ])
      }
    }
  }
  return code
}

class Reader {
  at = 8

  constructor(code) {
    this.code = code
  }

  /** Reads a number that is stored in groups of seven bits, the lowest first. */
  number() {
    const byte = this.code[this.at++]
    return byte < 128 ? byte : (byte & 127) + 128 * this.number()
  }

  pass(length) {
    this.at += length
  }

  /** Skips an import. If it is memory, returns the minimum number of pages. */
  passThing() {
    const kind = this.code[this.at++]
    if (kind === 0) this.number()
    else if (kind === 3) this.pass(2)
    else if (kind === 4) {
      this.pass(1)
      this.number()
    } else {
      if (kind === 1) this.pass(1)
      const hasMost = this.number() & 1
      const least = this.number()
      if (hasMost) this.number()
      if (kind === 2) return least
    }
  }
}

function write(number) {
  return number < 128 ? [number] : [(number & 127) | 128, ...write(number >> 7)]
}
