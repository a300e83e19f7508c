// Draws the weather icons for the widgets that show the weather: node scripts/make/weatherIcons.mjs
import { mkdirSync, writeFileSync } from 'node:fs'
import { createCanvas, loadImage } from '@napi-rs/canvas'

const folders = ['IncidentAnalysis', 'SituationAwareness'].map(
  (widget) => new URL(`../../app/widgets/${widget}/images/w/`, import.meta.url),
)
/** Twice the size at which they appear, so that they are sharp on all screens. */
const size = 96

// All colors are visible on white and on black panels.
const [gold, pale, gray, dark, blue, ice] = ['#f2a71b', '#9db0c4', '#8497ab', '#66788c', '#2f8fdb', '#55b4e6']

const line = (path, color, width = 2.5) =>
  `<path d="${path}" fill="none" stroke="${color}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`
const fill = (path, color) => `<path d="${path}" fill="${color}"/>`
const translate = (drawing, x, y, scale = 1) =>
  `<g transform="translate(${x} ${y}) scale(${scale})">${drawing}</g>`

const rays = Array.from({ length: 8 }, (_, index) => {
  const [x, y] = [Math.cos((index * Math.PI) / 4), Math.sin((index * Math.PI) / 4)]
  return `M${x * 13} ${y * 13}L${x * 17} ${y * 17}`
})
const sun = `<circle r="9" fill="${gold}"/>${line(rays.join(''), gold, 3)}`
const moon = fill('M4-13A13 13 0 1 0 13 5 11 11 0 0 1 4-13z', gold)
const cloud = (color) => fill('M14 34a8 8 0 0 1-.6-16A11 11 0 0 1 34 20a7 7 0 0 1 0 14z', color)

const drop = line('M1 0L-2 8', blue, 3)
const flake = line('M0-4V4M-3.500-2L3.500 2M3.500-2L-3.500 2', ice, 2)
const stone = `<circle r="2.800" fill="${ice}"/>`
const bolt = fill('M3-3L-6 8H-1L-4 17 7 5H1L5-3z', gold)
const bars = line('M8 32H40M12 38H36M8 44H32', pale, 3)

const clear = (light) => translate(light, 24, 24, 1.2)
/** A cloud with whatever falls from it. The sun or moon is partly hidden behind the cloud. */
const drawPrecipitation = (parts, color, light = '') =>
  translate(light, 35, 13, 0.7) +
  translate(cloud(color), 0, -6) +
  parts.map(([part, x, y]) => translate(part, x, y)).join('')
const row = (part, count, y = 33) =>
  Array.from({ length: count }, (_, index) => [part, 24 + (index - (count - 1) / 2) * 9, y])

/** The images by name. Those with a parameter are drawn twice, with the sun and with the moon. */
const icons = {
  sunny: clear,
  cloudy3: (light) => translate(light, 32, 16, 0.8) + translate(cloud(pale), -2, 5),
  cloudy5: () => translate(cloud(gray), 14, 0, 0.8) + translate(cloud(pale), -2, 6),
  overcast: () => translate(cloud(dark), 14, 0, 0.8) + translate(cloud(gray), -2, 6),
  mist: (light) => translate(light, 24, 16, 0.75) + bars,
  fog: (light) => translate(light, 35, 11, 0.6) + translate(cloud(gray), 0, -7) + bars,
  light_rain: () => drawPrecipitation(row(drop, 2), pale),
  shower1: (light) => drawPrecipitation(row(drop, 2), pale, light),
  shower2: (light) => drawPrecipitation(row(drop, 3), gray, light),
  shower3: () => drawPrecipitation([...row(drop, 4, 31), ...row(drop, 3, 38)], dark),
  sleet: () => drawPrecipitation([...row(drop, 1), [flake, 14, 37], [flake, 34, 37]], gray),
  hail: () => drawPrecipitation([...row(stone, 3, 34), ...row(stone, 2, 42)], gray),
  snow1: (light) => drawPrecipitation(row(flake, 1, 36), pale, light),
  snow2: (light) => drawPrecipitation(row(flake, 2, 36), pale, light),
  snow3: (light) => drawPrecipitation(row(flake, 3, 36), gray, light),
  snow4: () => drawPrecipitation([...row(flake, 3, 34), ...row(flake, 2, 43)], gray),
  snow5: () => drawPrecipitation([...row(flake, 4, 34), ...row(flake, 3, 43)], dark),
  tstorm1: (light) => drawPrecipitation([[bolt, 24, 28]], gray, light),
  tstorm3: () =>
    drawPrecipitation(
      [
        [drop, 12, 33],
        [bolt, 24, 28],
        [drop, 37, 33],
      ],
      dark,
    ),
  dunno: () => line('M16 17a8 8 0 1 1 12 7c-3 2-4 3-4 7M24 38v.1', gray, 4),
}

for (const folder of folders) mkdirSync(folder, { recursive: true })
for (const [name, draw] of Object.entries(icons)) {
  await save(name, draw(sun))
  if (draw.length) await save(`${name}_night`, draw(moon))
}

async function save(name, drawing) {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 48 48">${drawing}</svg>`
  const canvas = createCanvas(size, size)
  canvas.getContext('2d').drawImage(await loadImage(Buffer.from(svg)), 0, 0, size, size)
  for (const folder of folders) writeFileSync(new URL(`${name}.png`, folder), canvas.toBuffer('image/png'))
}
