// Draws the icons of the Analysis widget's tools, for lists and above forms: node scripts/make/toolIcons.mjs
import { mkdirSync, writeFileSync } from 'node:fs'
import { createCanvas, loadImage } from '@napi-rs/canvas'

const folder = new URL('../../app/widgets/Analysis/images/', import.meta.url)
/** Twice the size at which they appear, so that they are sharp on all screens. */
const sizes = { list: 80, header: 64 }

const shape = (path, fill, stroke, more = '') =>
  `<path d="${path}" fill="${fill}" stroke="${stroke}" stroke-width="1.2" stroke-linejoin="round" stroke-linecap="round" ${more}/>`
/** Input is blue, and results are green. */
const area = (path) => shape(path, '#dbe9f6', '#2b6cb0')
const result = (path) => shape(path, '#8fd19e', '#1d7a46')
const line = (path) => shape(path, 'none', '#2b6cb0')
const resultLine = (path) => shape(path, 'none', '#1d7a46')
const dashed = (path) => shape(path, 'none', '#596679', 'stroke-dasharray="1.8 2"')
const dots = (color, coordinates, r = 1.5) =>
  coordinates.map(([x, y]) => `<circle cx="${x}" cy="${y}" r="${r}" fill="${color}"/>`).join('')
const points = (...coordinates) => dots('#d9480f', coordinates)
const results = (...coordinates) => dots('#1d7a46', coordinates, 2)
const disc = (x, y, r, fill, opacity = 1) =>
  `<circle cx="${x}" cy="${y}" r="${r}" fill="${fill}" fill-opacity="${opacity}"/>`
const ring = (x, y, r) =>
  shape(`M${x - r} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0`, '#dbe9f6', '#2b6cb0')
const hill =
  '<path d="M3 18l5-8 3 4 4-7 6 11z" fill="#e3d5c0" stroke="#8a5a20" stroke-width="1.2" stroke-linejoin="round"/>'
const route = resultLine('M4 17c3-6 5-2 8-6s4-5 8-5')

const drawings = {
  'aggregate-points AggregatePoints':
    area('M3 4h9v9H3z') +
    result('M12 4h9v9h-9z') +
    area('M3 13h18v7H3z') +
    points([6, 7], [14, 6.5], [17, 10], [18.5, 6.5], [15, 10.5], [8, 17]),
  'calculate-density CreateDensitySurface':
    disc(12, 12, 9, '#f08c00', 0.25) + disc(12, 12, 6, '#e8590c', 0.4) + disc(12, 12, 3.2, '#c92a2a', 0.75),
  'choose-best-facilities ChooseBestFacilities':
    resultLine('M12 12L5 6M12 12l7-5M12 12l-5 7M12 12l6 6') +
    points([5, 6], [19, 7], [7, 19], [18, 18]) +
    results([12, 12]),
  'connect-origins-to-destinations ConnectOriginstoDestinations':
    resultLine('M5 6h7v5h7M5 18h7v-4h7') + points([5, 6], [5, 18]) + results([19, 11], [19, 14]),
  'create-buffers CreateBuffers': ring(12, 12, 8.5) + ring(12, 12, 4.8) + points([12, 12]),
  'create-drivetime CreateDriveTimeAreas':
    area('M12 2.5l3 4 6-1-3 5 3 5-6 1-3 5-3-4-6 1 2-6-2-5 6-1z') +
    result('M12 7l2 2.5 3 .5-2 2.5 1 3-4-.5-3 2-.5-4-2-2.5 3-1z') +
    points([12, 12]),
  'create-viewshed Viewshed': hill + result('M8 10l-5 8h18l-4-7.3-2 2.3-4 1z') + points([8, 9]),
  'create-watersheds Watershed':
    area('M12 3c7 4 9 9 6 14-3 4-9 4-12 0C3 12 5 7 12 3z') +
    line('M12 7c-2 4 3 5 0 12M8 10c1 2 3 2 3.5 3.5M16 11c-1 2-3 2-3.5 3.5'),
  'derive-new-locations FindNewLocations':
    area('M3 4h12v11H3z') + area('M9 9h12v11H9z') + result('M9 9h6v6H9z'),
  'dissolve-boundaries DissolveBoundaries':
    result('M3 5l7-2 11 3-2 13-9 2-7-4z') + dashed('M10 3l2 9-2 9M12 12l8-1M12 12l-9 1'),
  'enrich-layer LocafillFeatures':
    area('M3 4h18v16H3z') + result('M6 13h3v5H6zM10.5 9h3v9h-3zM15 6h3v12h-3z'),
  'extract-data ClipAndShip':
    area('M3 4h14v11H3z') + dashed('M6 7h8v5H6z') + resultLine('M17 13v7m-3-3l3 3 3-3'),
  'find-existing-locations FindExistingLocations':
    area('M3 4h8v7H3z') +
    result('M13 4h8v7h-8z') +
    area('M3 13h8v7H3z') +
    area('M13 13h8v7h-8z') +
    resultLine('M15 7.5l1.5 1.5L19.5 6'),
  'find-hot-spots FindHotSpots': [
    '#74a9cf',
    '#dbe9f6',
    '#fdd0a2',
    '#dbe9f6',
    '#fdae6b',
    '#de2d26',
    '#fdd0a2',
    '#de2d26',
    '#a50f15',
  ]
    .map(
      (fill, i) =>
        `<path d="M${3 + (i % 3) * 6} ${3 + Math.floor(i / 3) * 6}h6v6h-6z" fill="${fill}" stroke="#fff"/>`,
    )
    .join(''),
  'find-nearest FindNearest':
    dashed('M6 12L18 5M6 12l13 7') +
    resultLine('M6 12h6') +
    points([18, 5], [19, 19]) +
    results([12.5, 12]) +
    points([5, 12]),
  'find-similar-locations FindSimilarLocations':
    result('M3 5h7v6H3z') +
    area('M14 4h6v3h-6z') +
    result('M14 10h7v6h-7z') +
    area('M4 15l3 5 4-4z') +
    dashed('M10 9l4 3'),
  'interpolate-points CreateInterpolatedSurface':
    '<path d="M3 3h18v18H3z" fill="#fee8c8"/><path d="M3 9c6-1 9 3 18 0v12H3z" fill="#fdbb84"/><path d="M3 15c5-2 9 3 18-1v7H3z" fill="#e34a33"/>' +
    dots(
      '#1f2933',
      [
        [6, 6],
        [15, 7],
        [9, 13],
        [18, 13],
        [7, 18],
        [16, 18],
      ],
      1.2,
    ),
  'merge-layers MergeLayers':
    area('M3 3h8v6H3z') +
    area('M3 15h8v6H3z') +
    resultLine('M11 6c3 0 2 6 5 6M11 18c3 0 2-6 5-6') +
    result('M15 8h6v8h-6z'),
  'overlay-layers OverlayLayers':
    area('M2.5 8l7-4 7 4-7 4z') + area('M7.5 16l7-4 7 4-7 4z') + result('M9.5 12l3-1.7 4.5 2.7-2.5-1-4 2.2z'),
  'plan-routes PlanRoutes':
    route + line('M4 17c5 4 9 3 16-1') + points([4, 17], [12, 11], [20, 16]) + results([20, 6]),
  'summarize-nearby SummarizeNearby':
    ring(11, 12, 8.5) +
    points([11, 12], [7, 9], [14, 7], [9, 17], [21, 5]) +
    result('M16 13h2v7h-2zM19 10h2v10h-2z'),
  'summarize-within SummarizeWithin':
    area('M3 6l8-3 9 4-1 11-9 3-7-5z') +
    line('M5 8l12 9') +
    points([8, 14], [14, 8]) +
    result('M16 15h2v5h-2zM19 11h2v9h-2z'),
  'trace-downstream TraceDownstream': hill + line('M8 11c2 3-1 4 2 7s5 1 8 4') + points([8, 10]),
}

mkdirSync(folder, { recursive: true })
for (const [names, drawing] of Object.entries(drawings)) {
  const [list, header] = names.split(' ')
  for (const [name, size] of [
    [list, sizes.list],
    [`${header}32`, sizes.header],
  ]) {
    const background = '<rect x=".5" y=".5" width="23" height="23" rx="4" fill="#fff" stroke="#cbd2da"/>'
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" width="${size}" height="${size}">${background}<g transform="translate(2.4 2.4) scale(.8)">${drawing}</g></svg>`
    const canvas = createCanvas(size, size)
    canvas.getContext('2d').drawImage(await loadImage(Buffer.from(svg)), 0, 0, size, size)
    writeFileSync(new URL(`${name}.png`, folder), canvas.toBuffer('image/png'))
  }
}
