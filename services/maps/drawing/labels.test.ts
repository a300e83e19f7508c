import { createCanvas } from '@napi-rs/canvas'
import { expect, test } from 'vitest'
import { fontText } from './fonts'

test.each(['東京', '國国', '서울', 'שם', 'سم', 'กข', 'Жя', 'Ωδ', 'ŁếØ'])(
  'there are letters for %s',
  (letters) => {
    const pictures = [...letters].map((letter) => {
      const context = createCanvas(40, 40).getContext('2d')
      context.font = fontText({ size: 24, bold: true })
      context.fillText(letter, 5, 30)
      return context.getImageData(0, 0, 40, 40).data.join()
    })
    // Boxes would be alike.
    expect(new Set(pictures).size).toBe(pictures.length)
  },
)
