// Draws the icons for the entries of a services directory: node scripts/make/serviceIcons.mjs
import { mkdirSync, writeFileSync } from 'node:fs'
import { createCanvas, loadImage } from '@napi-rs/canvas'

const folder = new URL('../../app/kesto/css/images/', import.meta.url)
/** Twice the size at which they appear, so that they are sharp on all screens. */
const size = 40

const ink = '#4a5a6c'
const blue = '#2b6cb0'
const box = (fill) => `<rect x="2.5" y="2.5" width="15" height="15" rx="2" fill="${fill}" stroke="${ink}"/>`
const sheet = (y, fill) => `<path d="M10 ${y}l7.5 3.6-7.5 3.6-7.5-3.6z" fill="${fill}" stroke="${ink}"/>`
const folderBack = `<path d="M2.5 15.5v-11h5l1.5 2h8v9z" fill="#e9b949" stroke="#a87a14"/>`
const openFolder = `${folderBack}<path d="M2.5 15.5l2.3-6.5h13.7l-2.4 6.5z" fill="#f8d783" stroke="#a87a14"/>`
const globe = (fill) => `<circle cx="10" cy="10" r="7.5" fill="${fill}" stroke="${blue}"/>
  <path d="M2.5 10h15M10 2.5c-5 4.5-5 10.5 0 15M10 2.5c5 4.5 5 10.5 0 15" fill="none" stroke="${blue}"/>`

const icons = {
  folder_close_default: folderBack,
  folder_open_default: openFolder,
  mapserver_close: globe('#dbe9f8'),
  mapserver_open: globe('#fff'),
  group_layer1: sheet(8.5, '#c9d3de') + sheet(5.5, '#e3e9ef') + sheet(2.5, '#fff'),
  group_layer2: sheet(9.8, '#9cc3ea') + sheet(5.6, '#cfe2f6') + sheet(1.4, '#fff'),
  point_layer1: `${box('#fff')}<g fill="${blue}"><circle cx="7" cy="7.5" r="1.7"/>
    <circle cx="13" cy="8.5" r="1.7"/><circle cx="8.5" cy="13" r="1.7"/></g>`,
  line_layer1: `${box('#fff')}<path d="M5 14l3.5-6 3.5 3.5L15 6" fill="none" stroke="${blue}" stroke-width="1.8"/>`,
  polygon_layer1: `${box('#fff')}<path d="M5.5 8l5-2.5 4 4-2.5 5-5-1z" fill="#9cc3ea" stroke="${blue}"/>`,
  table: `${box('#fff')}<path d="M3 3h14v4H3z" fill="#9cc3ea"/>
    <path d="M2.5 7h15M2.5 10.5h15M2.5 14h15M8 7v10.5" fill="none" stroke="${ink}"/>${box('none')}`,
  toolbox: `<path d="M7 6V3.5h6V6" fill="none" stroke="${ink}" stroke-width="1.5"/>
    <rect x="2" y="6" width="16" height="10.5" rx="1.5" fill="#d9574b" stroke="#8f2a20"/>
    <path d="M2 10.5h16" stroke="#8f2a20"/><path d="M8.5 9h3v3h-3z" fill="#fff" stroke="#8f2a20"/>`,
  tool: `<path d="M4 3.5l5.5 5.5" stroke="${ink}" stroke-width="1.8"/>
    <path d="M9 11l2-2 6 6a1.4 1.4 0 0 1-2 2z" fill="#d9574b" stroke="#8f2a20"/>
    <path d="M3.5 16.5l8-8m0 0a3.2 3.2 0 0 1 4.5-4.5l-2 2 .5 1.5 1.5.5 2-2a3.2 3.2 0 0 1-4.5 4.5"
      fill="none" stroke="${ink}" stroke-width="1.5"/>`,
  image_layer: `${box('#dbe9f8')}<circle cx="13.5" cy="6.5" r="1.6" fill="#e9b949"/>
    <path d="M3 15.5l4.5-6 3.5 4 2-2 4 4v1.5H3z" fill="#5b9a5f"/>${box('none')}`,
}

mkdirSync(folder, { recursive: true })
for (const [name, shapes] of Object.entries(icons)) {
  const markup = `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 20 20">${shapes}</svg>`
  const canvas = createCanvas(size, size)
  canvas.getContext('2d').drawImage(await loadImage(Buffer.from(markup)), 0, 0, size, size)
  writeFileSync(new URL(`${name}.png`, folder), canvas.toBuffer('image/png'))
}
