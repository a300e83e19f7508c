// Draws the images for the Summary widget's counters: node scripts/make/counters.mjs
import { writeFileSync } from 'node:fs'
import { createCanvas } from '@napi-rs/canvas'

const images = new URL('../../app/widgets/Summary/images/', import.meta.url)
const characters = '0123456789.,- '
const cellCount = 17
/** Twice the size at which they appear, so that they are sharp on all screens. */
const [cellWidth, glyphHeight, cellHeight] = [24, 56, 64]

const strip = createCanvas(cellWidth, glyphHeight * characters.length)
const context = strip.getContext('2d')
context.font = 'bold 35px "Liberation Sans", Arial, sans-serif'
context.fillStyle = '#fff'
context.textAlign = 'center'
for (const [index, character] of [...characters].entries())
  context.fillText(character, cellWidth / 2, index * glyphHeight + 41)
writeFileSync(new URL('c.png', images), strip.toBuffer('image/png'))

const marker = createCanvas(cellWidth * cellCount, cellHeight)
const markerContext = marker.getContext('2d')
const gradient = markerContext.createLinearGradient(0, 0, 0, cellHeight)
for (const [offset, color] of [
  [0, '#1b2129'],
  [0.5, '#3b4654'],
  [1, '#1b2129'],
])
  gradient.addColorStop(offset, color)
markerContext.fillStyle = gradient
markerContext.fillRect(0, 0, marker.width, cellHeight)
markerContext.fillStyle = 'rgb(0 0 0 / 35%)'
for (let x = cellWidth; x < marker.width; x += cellWidth) markerContext.fillRect(x - 1, 0, 2, cellHeight)
writeFileSync(new URL('m.png', images), marker.toBuffer('image/png'))
