import { crc32 } from 'node:zlib'

const headerEnd = 33

/** Stores the resolution in the file. Without it, programs print images in any size. */
export function withResolution(file: Buffer, dpi: number): Buffer {
  if (file[0] === 0x89) {
    const density = Buffer.alloc(9)
    const perMeter = Math.round(dpi / 0.0254)
    density.writeUInt32BE(perMeter)
    density.writeUInt32BE(perMeter, 4)
    density[8] = 1
    return Buffer.concat([
      file.subarray(0, headerEnd),
      createChunk('pHYs', density),
      file.subarray(headerEnd),
    ])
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
export function createChunk(type: string, data: Buffer): Buffer {
  const typeAndData = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const [length, checksum] = [Buffer.alloc(4), Buffer.alloc(4)]
  length.writeUInt32BE(data.length)
  checksum.writeUInt32BE(crc32(typeAndData))
  return Buffer.concat([length, typeAndData, checksum])
}
