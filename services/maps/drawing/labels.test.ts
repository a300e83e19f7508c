import { createCanvas } from '@napi-rs/canvas'
import { expect, test } from 'vitest'
import { fontText } from './fonts'
import Symbols from './symbols'
import type { TextSymbol } from './types'

test.each(['東京', '國国', '서울', 'שם', 'سم', 'กข', 'Жя', 'Ωδ', 'ŁếØ'])(
  'the fonts contain the letters %s',
  (letters) => {
    const images = [...letters].map((letter) => {
      const context = createCanvas(40, 40).getContext('2d')
      context.font = fontText({ size: 24, bold: true })
      context.fillText(letter, 5, 30)
      return context.getImageData(0, 0, 40, 40).data.join()
    })
    // Missing letters would all be the same box.
    expect(new Set(images).size).toBe(images.length)
  },
)

/** Draws text, and returns the pixels below the center. */
function renderText(text: string, options: Partial<TextSymbol> = {}): string {
  const context = createCanvas(200, 80).getContext('2d')
  context.translate(100, 40)
  new Symbols(context, 1).drawText({ type: 'corvaneTS', verticalAlignment: 'middle', ...options }, text)
  return context.getImageData(0, 40, 200, 40).data.join()
}

test.each([
  ['ا\n', '12 Main St.', false],
  ['W\n', 'شارع 12.', true],
  // A line without letters has the same direction as the beginning of the text.
  ['ا\n', '8:00 - 17:00', true],
  // A line break within a long name doesn't change the direction.
  ['ا\u2028', 'W 12.', true],
])('below "%s", "%s" is written in the right direction', (above, below, rightToLeft) => {
  expect(new Set([renderText(above + below), renderText(`\n${below}`, { rightToLeft })]).size).toBe(1)
})
