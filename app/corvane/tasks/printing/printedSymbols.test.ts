import { afterAll, beforeAll, expect, inject, it } from 'vitest'
import Extent from '../../geometry/Extent'
import { plainMap, waitUntilDrawn } from '../../layers/drawing/plainMap.fixture'
import FeatureLayer from '../../layers/FeatureLayer'
import type CorvaneMap from '../../map'
import takeSnapshot from '../../map/takeSnapshot'
import type MapSymbol from '../../symbols/MapSymbol'
import SimpleFillSymbol from '../../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import PrintParameters from '../PrintParameters'
import PrintTask from '../PrintTask'
import PrintTemplate from '../PrintTemplate'

const services = inject('services')
const printer = `${services}/server/rest/services/Utilities/PrintingTools/GPServer/Export%20Web%20Map%20Task`
const outline = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [0, 0, 0, 255], width: 1 }
const marker = (style: string, options: object = {}) => ({
  ...{ type: 'corvaneSMS', style: `corvaneSMS${style}`, color: [220, 60, 40, 255], size: 24, outline },
  ...options,
})
const simple = (symbol: object, options: object = {}) => ({ type: 'simple', symbol, ...options })
const area = (style: string) => ({ type: 'corvaneSFS', style: `corvaneSFS${style}`, color: [0, 0, 200, 255] })
const line = (style: string) => ({ ...outline, style: `corvaneSLS${style}`, width: 4 })
const text = (options: object) => ({
  type: 'corvaneTS',
  text: 'HHHHH',
  font: { size: 9, weight: 'bold' },
  ...options,
})
const breaks = (options: object) => ({
  type: 'classBreaks',
  field: 'people',
  classBreakInfos: [
    { classMaxValue: 3, symbol: marker('Square') },
    { classMaxValue: 6, symbol: marker('Circle', { color: [0, 0, 200, 255] }) },
  ],
  ...options,
})
const unique = { type: 'uniqueValue', field1: 'NOTHING', field2: 'people' }
const range = { field: 'PEOPLE', minDataValue: 0, maxDataValue: 10_000 }
const transparency = { ...range, type: 'transparencyInfo', transparencyValues: [0, 100] }

/** Renderers to compare on the screen and on paper. Each one is drawn in a separate square. */
const cases: Record<string, object> = {
  'a rotated marker': simple(marker('Triangle', { angle: 30 })),
  'a rotated text': simple(text({ angle: 30 })),
  'a text above its point': simple(text({})),
  'a text below its point': simple(text({ text: 'HHHHH\nHH', verticalAlignment: 'top' })),
  'the background and border of a text': simple(
    text({
      ...{ text: ' '.repeat(12), font: { size: 9 }, borderLineSize: 3 },
      ...{ backgroundColor: [240, 200, 60, 255], borderLineColor: [0, 0, 160, 255] },
    }),
  ),
  'a text with rotated letters': simple(text({ rotated: true })),
  'a cross': simple(marker('X')),
  'a marker without a size': simple(marker('Circle', { size: undefined })),
  'a combination with a missing value': {
    ...unique,
    uniqueValueInfos: [{ value: '<Null>, 5000', symbol: marker('Diamond') }],
  },
  'a class by the logarithm of a value': breaks({ normalizationType: 'corvaneNormalizeByLog' }),
  'a class by the percentage of the total': breaks({
    normalizationType: 'corvaneNormalizeByPercentOfTotal',
    normalizationTotal: 100_000,
  }),
  'a rotation by value': simple(marker('Triangle', { angle: 20 }), {
    rotationExpression: '[TURN]',
    rotationType: 'arithmetic',
  }),
  'opacity by value': simple(marker('Circle', { color: [0, 0, 0, 128] }), {
    visualVariables: [transparency],
  }),
  'a dotted line': simple(line('Dot')),
  'a line with dashes and dots': simple(line('ShortDashDotDot')),
  'a hatched fill': simple(area('BackwardDiagonal')),
  'the underline of a text': simple(
    text({ text: ' '.repeat(20), font: { size: 9, decoration: 'underline' } }),
  ),
}
/** Graphics with their own symbol, like those that the user draws. */
const drawings: Record<string, MapSymbol> = {
  'a drawing with a semitransparent outline': new SimpleFillSymbol(
    'solid',
    new SimpleLineSymbol('solid', [0, 0, 0, 0.2], 12),
    [0, 0, 200, 0.2],
  ),
}
for (const [name, symbol] of Object.entries(drawings)) cases[name] = simple(symbol.toJson())
const names = Object.keys(cases)
const cellSize = 60
/** Colors are averaged over squares of this width in pixels, so that fonts and the start of a hatch don't matter. */
const blockSize = 10

let map: CorvaneMap
let screen: CanvasRenderingContext2D
let paper: CanvasRenderingContext2D
beforeAll(async () => {
  const [width, height] = [cellSize * names.length, cellSize]
  const extent = new Extent(0, 0, width, height, 102100)
  map = plainMap(width, height, { extent })
  const spatialReference = { wkid: 102100 }
  for (const [index, renderer] of Object.values(cases).entries()) {
    const { type = '' } = (renderer as { symbol?: { type: string } }).symbol ?? {}
    const [left, center, right] = [8, cellSize / 2, cellSize - 8].map((x) => cellSize * index + x)
    // biome-ignore format: a square
    const ring = [[left, 8], [left, 52], [right, 52], [right, 8], [left, 8]]
    const [geometryType, geometry] =
      type === 'corvaneSLS'
        ? ['corvaneGeometryPolyline', { paths: [ring.slice(0, 2)] }]
        : type === 'corvaneSFS'
          ? ['corvaneGeometryPolygon', { rings: [ring] }]
          : ['corvaneGeometryPoint', { x: center, y: cellSize / 2 }]
    const attributes = { OBJECTID: 1, PEOPLE: 5000, TURN: 45, NOTHING: null }
    const fields = Object.keys(attributes).map((name) => ({ name, type: 'corvaneFieldTypeDouble' }))
    const features = [{ attributes, geometry: { ...geometry, spatialReference } }]
    const layerDefinition = { name: names[index]!, geometryType, fields, drawingInfo: { renderer } }
    const layer = new FeatureLayer({ layerDefinition, featureSet: { features } } as never)
    const ownSymbol = drawings[names[index]!]
    if (ownSymbol) layer.graphics[0]!.setSymbol(ownSymbol)
    map.addLayer(layer)
  }
  await waitUntilDrawn(map)
  const template = Object.assign(new PrintTemplate(), { exportOptions: { width, height, dpi: 96 } })
  const parameters = Object.assign(new PrintParameters(), { map, template })
  const { url } = await new PrintTask(printer).execute(parameters)
  const sheet = await createImageBitmap(await (await fetch(url!)).blob())
  ;[screen, paper] = [takeSnapshot(map), sheet].map((image) => {
    const canvas = Object.assign(document.createElement('canvas'), {
      width: width / blockSize,
      height: cellSize / blockSize,
    })
    const context = canvas.getContext('2d')!
    context.fillStyle = 'white'
    context.fillRect(0, 0, width, height)
    context.imageSmoothingQuality = 'high'
    context.drawImage(image, 0, 0, canvas.width, canvas.height)
    return context
  }) as [CanvasRenderingContext2D, CanvasRenderingContext2D]
})
afterAll(() => {
  map.destroy()
  map.container.remove()
})

it.each(names)('%s looks the same on paper as on the screen', (name) => {
  const [shown, printed] = [screen, paper].map((context) => {
    const { data } = context.getImageData(
      (cellSize / blockSize) * names.indexOf(name),
      0,
      cellSize / blockSize,
      cellSize / blockSize,
    )
    return [...data].filter((_, index) => index % 4 < 3)
  }) as [number[], number[]]
  const sum = (values: number[]) => values.reduce((sum, value) => sum + value, 0)
  const ink = sum(shown.map((value) => 255 - value))
  const difference = sum(shown.map((value, index) => Math.abs(value - printed[index]!)))
  expect(ink).toBeGreaterThan(300)
  expect(difference / ink).toBeLessThan(/text|hatch/.test(name) ? 0.7 : 0.1)
})
