import { crc32 } from 'node:zlib'

const afterHead = 33

/** Stores the resolution in the file. Without it, programs print images in any size. */
export function withFineness(file: Buffer, dpi: number): Buffer {
  if (file[0] === 0x89) {
    const dots = Buffer.alloc(9)
    const perMetre = Math.round(dpi / 0.0254)
    dots.writeUInt32BE(perMetre)
    dots.writeUInt32BE(perMetre, 4)
    dots[8] = 1
    return Buffer.concat([file.subarray(0, afterHead), chunk('pHYs', dots), file.subarray(afterHead)])
  }
  // The first segment of a JPEG has a field for the resolution.
  if (file.toString('latin1', 6, 10) === 'JFIF') {
    file[13] = 1
    file.writeUInt16BE(Math.round(dpi), 14)
    file.writeUInt16BE(Math.round(dpi), 16)
  }
  return file
}

/** A chunk of a PNG. */
export function chunk(type: string, data: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)]
  length.writeUInt32BE(data.length)
  check.writeUInt32BE(crc32(named))
  return Buffer.concat([length, named, check])
}
