import Legend, { type LegendOptions } from 'corvane/controls/Legend'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import CorvaneMap from 'corvane/map'
import { fromJson } from 'corvane/renderers/jsonUtils'
import type Renderer from 'corvane/renderers/Renderer'
import type { Section } from '../controls'

const edge = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [255, 255, 255, 255], width: 0.75 }
const marker = (size: number, color: number[]) => ({
  type: 'corvaneSMS',
  style: 'corvaneSMSCircle',
  color,
  size,
  outline: edge,
})
const fill = (color: number[]) => ({ type: 'corvaneSFS', style: 'corvaneSFSSolid', color, outline: edge })

const [blue, red, pale] = [
  [43, 108, 176, 255],
  [176, 42, 48, 255],
  [222, 235, 247, 255],
] satisfies number[][] as [number[], number[], number[]]
const colours = {
  type: 'colorInfo',
  field: 'DENSITY',
  minDataValue: 0,
  maxDataValue: 1234.5678,
  colors: [pale, [107, 174, 214, 255], [8, 69, 148, 255]],
}
const sizes = {
  type: 'sizeInfo',
  field: 'POPULATION',
  minDataValue: 1000,
  maxDataValue: 8_400_000,
  minSize: 4,
  maxSize: 40,
}
const opacities = {
  type: 'transparencyInfo',
  field: 'AGE',
  minDataValue: 18,
  maxDataValue: 90,
  transparencyValues: [80, 0],
}
const breaks = {
  type: 'classBreaks',
  field: 'POPULATION',
  minValue: 0,
  classBreakInfos: [
    { classMaxValue: 10_000, symbol: marker(4, red) },
    { classMaxValue: 1_000_000, symbol: marker(8, red) },
    { classMaxValue: 8_400_000, symbol: marker(14, red), label: 'Millions' },
  ],
  defaultSymbol: marker(4, [120, 120, 120, 255]),
  defaultLabel: 'Not counted',
}
const heat = {
  type: 'heatmap',
  field: 'POPULATION',
  colors: [pale, blue, red],
}
const dots = {
  type: 'dotDensity',
  dotSize: 2,
  dotValue: 100,
  legendOptions: { valueUnit: 'people', dotCoverage: 20 },
  fields: [
    { name: 'YOUNG', alias: 'Under 18', color: blue },
    { name: 'OLD', alias: '18 and over', color: red },
  ],
}
const simple = (symbol: object, ...visualVariables: object[]) => ({ type: 'simple', symbol, visualVariables })

function layer(title: string, renderer: object, opacity = 1): FeatureLayer {
  const fields = ['DENSITY', 'POPULATION', 'AGE'].map((name) => ({
    name,
    type: 'corvaneFieldTypeDouble',
    alias: name[0] + name.slice(1).toLowerCase(),
  }))
  const made = new FeatureLayer(
    { layerDefinition: { geometryType: 'corvaneGeometryPoint', fields } },
    { opacity },
  )
  made.title = title
  made.renderer = fromJson(renderer as never) ?? (renderer as Renderer)
  return made
}

export default ((show) => {
  const map = new CorvaneMap(document.createElement('div'))
  map.loadNow()
  const legend = (layers: FeatureLayer[], options: LegendOptions = {}) => {
    const control = new Legend(
      { map, layerInfos: layers.map((layer) => ({ layer })), ...options },
      document.createElement('div'),
    )
    control.startup()
    return control
  }
  const ramps = () => [
    layer('Color, size, and opacity', simple(marker(12, red), colours, sizes, opacities)),
    layer('Opacity only', simple(fill(blue), opacities)),
    layer('Color only', simple(fill(blue), colours), 0.5),
    layer('Size only', simple(marker(12, blue), sizes)),
  ]
  show('ramps and sizes', legend(ramps()), { width: 300 })
  show('symbols on the right', legend(ramps(), { arrangement: Legend.ALIGN_RIGHT }), { width: 300 })
  show('classes', legend([layer('Towns', breaks), layer('Half as strong', breaks, 0.5)]), { width: 300 })
  show('heat map and dot density', legend([layer('Density', heat), layer('Who lives here', dots)]), {
    width: 300,
  })
  show('no layers', legend([]), { width: 300 })
}) satisfies Section
