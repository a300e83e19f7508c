// Writes the symbol sets that the symbol chooser offers: node scripts/make/symbols/make.mjs, then npm run format
import { writeFileSync } from 'node:fs'
import { characters, sets } from './pictograms.mjs'
import { arrows, shapes } from './shapes.mjs'

const folder = new URL('../../../app/kesto/controls/SymbolsInfo/', import.meta.url)

const colors = {
  Red: [211, 47, 47],
  Orange: [239, 108, 0],
  Yellow: [245, 190, 0],
  Green: [46, 125, 50],
  Teal: [0, 137, 123],
  Blue: [30, 111, 200],
  Purple: [123, 63, 160],
  Gray: [69, 82, 95],
}
const css = ([red, green, blue]) => `rgb(${red},${green},${blue})`
const navy = [0, 0, 128]

const line = (color, width, style = 'Solid') => ({
  type: 'corvaneSLS',
  style: `corvaneSLS${style}`,
  color: color.length === 4 ? color : [...color, 255],
  width,
})

/** Users choose the colors of a shape. These are only for the list. */
const createShape = ([name, { style = 'Path', path }]) => ({
  type: 'corvaneSMS',
  name,
  style: `corvaneSMS${style}`,
  ...(path && { path }),
  color: [...navy, 128],
  size: 15,
  outline: line(navy, style === 'Cross' || style === 'X' ? 1.5 : 0.75),
})

/** An image of 32 by 32 pixels. Its size as a symbol is in points. */
function createImage(name, markup, offsets = {}) {
  const open = '<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32" viewBox="0 0 32 32">'
  const imageData = Buffer.from(`${open}${markup}</svg>`).toString('base64')
  return {
    type: 'corvanePMS',
    name,
    contentType: 'image/svg+xml',
    imageData,
    width: 24,
    height: 24,
    ...offsets,
  }
}

const rounded = 'stroke-linecap="round" stroke-linejoin="round"'

function drawPart(part, background) {
  const kind = part[0]
  const rest = part.slice(2)
  const color = 'klq'.includes(kind) ? background : '#fff'
  const stroke = (width) => `fill="none" stroke="${color}" stroke-width="${width}" ${rounded}`
  const [cx, cy, r] = rest.split(' ')
  const circle = `<circle cx="${cx}" cy="${cy}" r="${r}"`
  if (kind === 'o' || kind === 'q') return `${circle} fill="${color}"/>`
  if (kind === 'O') return `${circle} ${stroke(1.8)}/>`
  const paint = { f: `fill="${color}"`, k: `fill="${color}"`, s: stroke(1.8), S: stroke(3), l: stroke(1.4) }[
    kind
  ]
  return `<path d="${rest}" ${paint}/>`
}

const backgrounds = {
  circle: (color) => `<circle cx="16" cy="16" r="15" fill="${color}" stroke="#fff" stroke-width="1.5"/>`,
  square: (color) =>
    `<rect x="1.5" y="1.5" width="29" height="29" rx="6" fill="${color}" stroke="#fff" stroke-width="1.5"/>`,
}

function createPictograms({ background, color, pictograms }) {
  const scale = background === 'circle' ? 0.87 : 0.95
  const start = 16 - 12 * scale
  return Object.entries(pictograms).map(([name, parts]) => {
    const drawing = parts.map((part) => drawPart(part, color)).join('')
    const transform = `transform="translate(${start.toFixed(2)} ${start.toFixed(2)}) scale(${scale})"`
    return createImage(name, `${backgrounds[background](color)}<g ${transform}>${drawing}</g>`)
  })
}

// The tip of a pin and the foot of a flag mark the location.
const pin = 'M16 31.5C14.5 26 5 20.5 5 12a11 11 0 0 1 22 0c0 8.5-9.5 14-11 19.5z'
const star = 'M16 5.2l2.1 4.5 4.9.600-3.6 3.4 1 4.9-4.4-2.4-4.4 2.4 1-4.9L9 10.3l4.9-.6z'
const rim = 'stroke="#fff" stroke-width="1.2"'
const pins = [
  [
    'pin',
    (color) => `<path d="${pin}" fill="${color}" ${rim}/><circle cx="16" cy="12" r="4.2" fill="#fff"/>`,
  ],
  ['pin with star', (color) => `<path d="${pin}" fill="${color}" ${rim}/><path d="${star}" fill="#fff"/>`],
  [
    'flag',
    (color) =>
      `<path d="M16 31V2" stroke="#fff" stroke-width="4" ${rounded}/><path d="M17 3h13.5l-3.5 5 3.5 5H17z" fill="${color}" ${rim}/><path d="M16 31V2" stroke="#333" stroke-width="2" ${rounded}/>`,
  ],
].flatMap(([shape, markup]) =>
  Object.entries(colors).map(([name, color]) =>
    createImage(`${name} ${shape}`, markup(css(color)), { yoffset: 12 }),
  ),
)

function label(text) {
  const scale = text.length > 1 ? 0.95 : 1.25
  const gap = 2.6
  const width = text.length * 8 + (text.length - 1) * gap
  const paths = [...text].map((character, i) => {
    const transform = i ? ` transform="translate(${i * (8 + gap)})"` : ''
    return `<path d="${characters[character]}"${transform}/>`
  })
  const [x, y] = [16 - (width * scale) / 2, 16 - 6 * scale].map((value) => value.toFixed(2))
  const paint = `fill="none" stroke="#fff" stroke-width="${(2.3 / scale).toFixed(2)}" ${rounded}`
  return createImage(
    text,
    `${backgrounds.circle('#223f73')}<g transform="translate(${x} ${y}) scale(${scale})" ${paint}>${paths.join('')}</g>`,
  )
}
const labels = [...Array.from({ length: 24 }, (_, i) => String(i + 1)), ...'ABCDEFGH'].map(label)

const darker = (color) => color.map((value) => Math.round(value * 0.65))
const eachColor = (make) => Object.entries(colors).map(([name, color]) => make(name, color))
const lines = [
  ...eachColor((name, color) => ({ name: `${name} thin`, ...line(color, 1.5) })),
  ...eachColor((name, color) => ({ name: `${name} thick`, ...line(color, 4.5) })),
  ...eachColor((name, color) => ({ name: `${name} dashes`, ...line(color, 2.25, 'Dash') })),
  ...eachColor((name, color) => ({ name: `${name} dots`, ...line(color, 2.25, 'Dot') })),
]
const fill = (name, color, alpha, outline) => ({
  type: 'corvaneSFS',
  name,
  style: 'corvaneSFSSolid',
  color: [...color, alpha],
  outline,
})
const fills = [
  ...eachColor((name, color) => fill(name, color, 255, line(darker(color), 1.5))),
  ...eachColor((name, color) => fill(`${name}, transparent`, color, 102, line(color, 1.5))),
  ...eachColor((name, color) => fill(`${name} outline`, color, 0, line(color, 2.25))),
]

const files = {
  0: Object.entries(shapes).map(createShape),
  1: Object.entries(arrows).map(createShape),
  2: pins,
  3: createPictograms(sets.transport),
  4: createPictograms(sets.safety),
  5: createPictograms(sets.places),
  6: createPictograms(sets.services),
  7: createPictograms(sets.outdoors),
  8: createPictograms(sets.utilities),
  9: createPictograms(sets.weather),
  10: labels,
  line: lines,
  fill: fills,
}
for (const [name, entries] of Object.entries(files)) {
  const text = entries.map((entry) => `  ${JSON.stringify(entry)}`).join(',\n')
  writeFileSync(new URL(`${name}.json`, folder), `[\n${text}\n]\n`)
}
