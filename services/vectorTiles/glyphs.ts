import TinySDF from '@mapbox/tiny-sdf'
import { createCanvas } from '@napi-rs/canvas'
import { PbfWriter } from 'pbf'
import { fontText } from '../maps/drawing/fonts'

/** Glyphs have this size, and clients scale them. */
const fontSize = 24
/** From the top of a line to its baseline. */
const ascent = 27

class GlyphRenderer extends TinySDF {
  _createCanvas(size: number) {
    return createCanvas(size, size)
  }
}

/** 256 glyphs of a font as signed distance fields, for clients without fonts of their own. */
export default function glyphs(fontStack: string, first: number): Uint8Array {
  const font = fontText({ size: fontSize, bold: /bold/i.test(fontStack), italic: /italic/i.test(fontStack) })
  const renderer = new GlyphRenderer({ fontSize, fontFamily: font.slice(font.indexOf('px ') + 3) })
  const pbf = new PbfWriter()
  pbf.writeMessage(1, writeStack, undefined)
  return pbf.finish()

  function writeStack(_: undefined, pbf: PbfWriter) {
    pbf.writeStringField(1, fontStack)
    pbf.writeStringField(2, `${first}-${first + 255}`)
    for (let code = first; code < first + 256; code++) {
      // Control characters and surrogates have no glyphs.
      if (code >= 32 && !(code >= 0xd800 && code < 0xe000)) pbf.writeMessage(3, writeGlyph, code)
    }
  }

  function writeGlyph(code: number, pbf: PbfWriter) {
    const { data, glyphWidth, glyphHeight, glyphLeft, glyphTop, glyphAdvance } = renderer.draw(
      String.fromCharCode(code),
    )
    pbf.writeVarintField(1, code)
    if (glyphWidth && glyphHeight) pbf.writeBytesField(2, new Uint8Array(data))
    pbf.writeVarintField(3, glyphWidth)
    pbf.writeVarintField(4, glyphHeight)
    pbf.writeSVarintField(5, glyphLeft)
    pbf.writeSVarintField(6, glyphTop - ascent)
    pbf.writeVarintField(7, Math.round(glyphAdvance))
  }
}
