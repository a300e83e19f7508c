// Converts the SVG icons to the PNG images that configurations refer to: node scripts/make/icons.mjs
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createCanvas, loadImage } from '@napi-rs/canvas'

const app = new URL('../../app/', import.meta.url)
/** Twice the size at which they appear, so that they are sharp on all screens. */
const size = 48

for (const file of readdirSync(app, { recursive: true })) {
  if (!/images\/[\w-]+\.svg$/.test(file)) continue
  const drawing = readFileSync(new URL(file, app), 'utf8')
  // Icons are drawn in a square of 24 by 24. Other drawings are used as they are.
  if (!drawing.includes('viewBox="0 0 24 24"')) continue
  const sized = drawing.replace('<svg ', `<svg width="${size}" height="${size}" `)
  const canvas = createCanvas(size, size)
  canvas.getContext('2d').drawImage(await loadImage(Buffer.from(sized)), 0, 0, size, size)
  writeFileSync(new URL(file.replace(/svg$/, 'png'), app), canvas.toBuffer('image/png'))
}
