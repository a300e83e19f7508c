import { dotsInSwatch } from 'rules/drawing/dots'
import { expect, it } from 'vitest'
import Color from '../../Color'
import FeatureLayer from '../../layers/FeatureLayer'
import type { LegendEntry } from '../../layers/serviceLegend'
import { fromJson as rendererFromJson } from '../../renderers/jsonUtils'
import PictureMarkerSymbol from '../../symbols/PictureMarkerSymbol'
import SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from '../../symbols/SimpleMarkerSymbol'
import createRamp, { gradientHeight } from './createRamp'
import createRendererRows from './createRendererRows'
import { getVisibleEntries } from './createServiceTables'
import createSwatch, { getSwatchSize } from './createSwatch'
import { getHeatmapStops } from './heatmap'
import { addBackgroundIfPale } from './pale'
import { getRampStops } from './rampStops'
import { getDataValues, roundDataValue } from './sizeValues'
import { getServiceTitle } from './titles'

const [white, black] = [new Color('#fff'), new Color('#000')]
const marker = { type: 'corvaneSMS', style: 'corvaneSMSCircle', color: [200, 0, 0, 255], size: 9 }
const colors = [
  [255, 255, 255, 255],
  [0, 0, 0, 255],
]
const colorInfo = { type: 'colorInfo', field: 'POP', minDataValue: 0, maxDataValue: 100, colors }
const sizeInfo = {
  type: 'sizeInfo',
  field: 'POP',
  minDataValue: 0,
  maxDataValue: 100,
  minSize: 3,
  maxSize: 30,
}

function getTexts(renderer: object, options: object = {}): string[] {
  const fields = [{ name: 'POP', alias: 'Population', type: 'corvaneFieldTypeInteger' }]
  const layer = new FeatureLayer({ layerDefinition: { geometryType: 'corvaneGeometryPoint', fields } })
  layer.renderer = rendererFromJson(renderer as never) ?? (renderer as never)
  const parts = createRendererRows(layer, { scale: 1000, level: 3, opacity: 1, ...options })
  const lines = parts.flatMap((part) => [
    ...(part.matches('table') ? part.querySelectorAll('.corvaneLegendLabel') : [part]),
  ])
  return lines.map(({ textContent }) => textContent!)
}

it('class breaks are listed from the highest down, and unique values with the same label only once', () => {
  const breaks = [10, 20].map((classMaxValue) => ({ classMaxValue, symbol: marker }))
  const others = { defaultSymbol: marker, defaultLabel: 'Unknown' }
  const classes = { type: 'classBreaks', field: 'POP', minValue: 0, classBreakInfos: breaks, ...others }
  expect(getTexts(classes)).toEqual(['Population', '10 - 20', '0 - 10', 'Unknown'])
  expect(getTexts(classes, { hidesDefault: true })).toEqual(['Population', '10 - 20', '0 - 10'])
  const uniqueValueInfos = [
    { value: 1, label: 'A', symbol: marker },
    { value: 2, label: 'A', symbol: marker },
    { value: 3, symbol: marker },
  ]
  expect(getTexts({ type: 'uniqueValue', field1: 'POP', uniqueValueInfos })).toEqual(['A', '3'])
})

it("a single symbol with a single ramp is labeled with the ramp's field", () => {
  const simple = { type: 'simple', symbol: marker, label: 'Towns' }
  const ramp = '> 10075' + '50' + '25< 0'
  expect(getTexts({ ...simple, visualVariables: [colorInfo] })).toEqual(['Population', ramp])
  const sizes = ['> 100', '75', '50', '25', '< 0']
  const both = getTexts({ ...simple, visualVariables: [colorInfo, sizeInfo] })
  expect(both.slice(0, 4)).toEqual(['Towns', 'Population', ramp, 'Population'])
  expect(both.slice(4)).toHaveLength(sizes.length)
  expect(both.at(4)).toBe('> 100')
  // Sizes in meters on the ground can't be shown in a legend.
  const meters = { ...sizeInfo, valueUnit: 'meters' }
  expect(getTexts({ ...simple, visualVariables: [meters] })).toEqual(['Population'])
  const legendOptions = { customValues: [10, 100, 1000] }
  expect(getTexts({ ...simple, visualVariables: [{ ...sizeInfo, legendOptions }] })).toEqual([
    'Population',
    '> 1,000',
    '100',
    '< 10',
  ])
})

it('a color ramp has evenly spaced stops, and a single value gets a single color', () => {
  const simple = { type: 'simple', symbol: marker, visualVariables: [colorInfo] }
  const renderer = rendererFromJson(simple)!
  const [variable] = renderer.visualVariables!
  const stops = getRampStops(renderer, variable!)
  expect(stops.map(({ offset }) => offset)).toEqual([0, 0.25, 0.5, 0.75, 1])
  const { symbol } = createRamp(stops, {
    opacity: 1,
    hasLabels: true,
    borderColor: new Color([250, 245, 240]),
  })
  expect((symbol as HTMLElement).style.blockSize).toBe(`${4 * gradientHeight}px`)
  expect(symbol!.classList).toContain('corvaneLegendBorderLessColorRamp')

  for (const variant of [
    { ...variable!, maxDataValue: 0 },
    { ...variable!, colors: undefined, stops: [{ value: 7, color: black }] },
  ]) {
    const single = getRampStops(renderer, variant)
    expect(single).toHaveLength(1)
    expect(single[0]!.offset).toBe(0)
    const element = createRamp(single, { opacity: 1, hasLabels: true }).symbol as HTMLElement
    const gradient = element.querySelector<HTMLElement>('.corvaneLegendGradient')!
    expect(gradient.style.backgroundImage).toContain('gradient')
  }
})

it('the ramp of a heat map covers ratios from 0 to 1, and its two ends are marked', () => {
  const ratios = (colorStops: object[]) =>
    getHeatmapStops({ colorStops: colorStops as never })
      .map(({ offset }) => 1 - offset)
      .reverse()
  const withoutEnd = [0, 0.5, 0.75].map((ratio) => ({ ratio, color: black }))
  expect(ratios(withoutEnd)).toEqual([0, 0.5, 0.75, 1])
  expect(ratios([10, 20, 50].map((value) => ({ value, color: black })))).toEqual([0, 0.25, 1])
  const ends = getHeatmapStops({ colors: [white, black, white] }).map(({ isEnd }) => isEnd)
  expect(ends).toEqual([true, false, true])
})

it('temporal, scale-dependent, and vector field renderers have a legend', () => {
  const simple = (label?: string) => ({ type: 'simple', symbol: marker, label })
  const temporal = rendererFromJson({
    type: 'temporal',
    latestObservationRenderer: simple('Here'),
    observationRenderer: simple(),
  })!
  expect(getTexts(temporal)).toEqual(['Here', 'Previous observations'])
  const byLevel = rendererFromJson({
    type: 'scaleDependent',
    rendererInfos: [{ maxZoom: 9, renderer: simple('Far') }],
  })!
  expect(getTexts(byLevel)).toEqual(['Far'])
  expect(getTexts(byLevel, { level: 12 })).toEqual([])
  const flow = rendererFromJson({ type: 'vectorField', style: 'single_arrow' })!
  expect(getTexts(flow)).toHaveLength(5)
})

it('the dots in a swatch cover half of it', () => {
  expect(dotsInSwatch(20, 2)).toHaveLength(50)
})

it('a size legend uses round numbers', () => {
  const identity = (value: number) => value
  expect(roundDataValue(1234, 0, identity)).toBe(1000)
  expect(roundDataValue(0.0123, 0, identity)).toBe(0.01)
  expect(roundDataValue(1234, 1234, identity)).toBe(1234)
  const json = { ...sizeInfo, minDataValue: 0, maxDataValue: 4936 }
  const renderer = rendererFromJson({ type: 'simple', symbol: marker, visualVariables: [json] })!
  const values = getDataValues(renderer, renderer.visualVariables![0]!, 1000)
  expect(values).toHaveLength(5)
  expect(values.slice(0, 2)).toEqual([0, 1000])
  expect(values.at(-1)).toBe(4936)
})

it('swatches grow with their symbols, up to a limit', () => {
  const sides = [10, 40, 200].map((size) => getSwatchSize(new SimpleMarkerSymbol('circle', size)).width)
  expect(sides).toEqual([30, 52, 125])
  expect(getSwatchSize(new PictureMarkerSymbol('x.png', 20, 60))).toEqual({ width: 30, height: 60 })
})

it('only white symbols get a dark background', async () => {
  const line = (...color: number[]) => createSwatch(new SimpleLineSymbol('solid', new Color(color), 2))
  const hasBackground = (image: Element) => image.classList.contains('corvaneLegendPale')
  expect([line(255, 255, 255), line(255, 220, 150)].map(hasBackground)).toEqual([true, false])
  const loadImage = (color: string) => {
    const image = new Image()
    const svg = `<svg xmlns="http://www.w3.org/2000/svg"><path d="M0 9H20" stroke="${color}"/></svg>`
    image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`
    addBackgroundIfPale(image)
    return image
  }
  const [whiteImage, sandImage] = [loadImage('#fff'), loadImage('#f4dc96')]
  await expect.poll(() => hasBackground(whiteImage)).toBe(true)
  await sandImage.decode()
  expect(hasBackground(sandImage)).toBe(false)
})

it("a service's legend lists class breaks from the highest down, and other values last", () => {
  const entry = (label: string, value?: number): LegendEntry => ({
    label,
    imageData: 'x',
    ...(value != null && { values: [value] }),
  })
  const getLabels = (legend: LegendEntry[], options: object = {}) =>
    getVisibleEntries(
      { layerId: 0, legend },
      { version: 10.1, isImageService: false, hidesDefault: false, ...options },
    ).map(({ label }) => label)
  expect(getLabels([entry('A', 1), entry('<all other values>'), entry('B', 2)])).toEqual(['A', 'B'])
  const classes = [entry('rest'), entry('low', 1), entry('middle', 2), entry('high', 3)]
  expect(getLabels(classes)).toEqual(['low', 'middle', 'high', 'rest'])
  expect(getLabels(classes, { rendererType: 'classBreaks' })).toEqual(['high', 'middle', 'low', 'rest'])
  expect(getLabels(classes, { hidesDefault: true })).toEqual(['low', 'middle', 'high'])
  expect(getLabels([entry('')])).toEqual([''])
})

it('a layer without a title is named after its service', () => {
  const url = 'https://example.com/rest/services/Census/MapServer'
  expect(getServiceTitle({ url, name: 'States' })).toBe('Census - States')
  expect(getServiceTitle({ url, name: 'States', title: 'Ours' })).toBe('Ours')
})
