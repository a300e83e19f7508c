import Legend, { type LegendOptions } from 'corvane/controls/Legend'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import CorvaneMap from 'corvane/map'
import { fromJson } from 'corvane/renderers/jsonUtils'
import type Renderer from 'corvane/renderers/Renderer'
import type { Section } from '../controls'

const outline = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [255, 255, 255, 255], width: 0.75 }
const makeMarker = (size: number, color: number[]) => ({
  type: 'corvaneSMS',
  style: 'corvaneSMSCircle',
  color,
  size,
  outline,
})
const makeFill = (color: number[]) => ({ type: 'corvaneSFS', style: 'corvaneSFSSolid', color, outline })

const [blue, red, pale] = [
  [43, 108, 176, 255],
  [176, 42, 48, 255],
  [222, 235, 247, 255],
] satisfies number[][] as [number[], number[], number[]]
const colors = {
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
    { classMaxValue: 10_000, symbol: makeMarker(4, red) },
    { classMaxValue: 1_000_000, symbol: makeMarker(8, red) },
    { classMaxValue: 8_400_000, symbol: makeMarker(14, red), label: 'Millions' },
  ],
  defaultSymbol: makeMarker(4, [120, 120, 120, 255]),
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
const makeRenderer = (symbol: object, ...visualVariables: object[]) => ({
  type: 'simple',
  symbol,
  visualVariables,
})

function makeLayer(title: string, renderer: object, opacity = 1): FeatureLayer {
  const fields = ['DENSITY', 'POPULATION', 'AGE'].map((name) => ({
    name,
    type: 'corvaneFieldTypeDouble',
    alias: name[0] + name.slice(1).toLowerCase(),
  }))
  const featureLayer = new FeatureLayer(
    { layerDefinition: { geometryType: 'corvaneGeometryPoint', fields } },
    { opacity },
  )
  featureLayer.title = title
  featureLayer.renderer = fromJson(renderer as never) ?? (renderer as Renderer)
  return featureLayer
}

export default ((show) => {
  const map = new CorvaneMap(document.createElement('div'))
  map.loadNow()
  const makeLegend = (layers: FeatureLayer[], options: LegendOptions = {}) => {
    const control = new Legend(
      { map, layerInfos: layers.map((layer) => ({ layer })), ...options },
      document.createElement('div'),
    )
    control.startup()
    return control
  }
  const makeRampLayers = () => [
    makeLayer('Color, size, and opacity', makeRenderer(makeMarker(12, red), colors, sizes, opacities)),
    makeLayer('Opacity only', makeRenderer(makeFill(blue), opacities)),
    makeLayer('Color only', makeRenderer(makeFill(blue), colors), 0.5),
    makeLayer('Size only', makeRenderer(makeMarker(12, blue), sizes)),
  ]
  show('ramps and sizes', makeLegend(makeRampLayers()), { width: 300 })
  show('symbols on the right', makeLegend(makeRampLayers(), { arrangement: Legend.ALIGN_RIGHT }), {
    width: 300,
  })
  show('classes', makeLegend([makeLayer('Towns', breaks), makeLayer('Half as strong', breaks, 0.5)]), {
    width: 300,
  })
  show(
    'heat map and dot density',
    makeLegend([makeLayer('Density', heat), makeLayer('Who lives here', dots)]),
    {
      width: 300,
    },
  )
  show('no layers', makeLegend([]), { width: 300 })
}) satisfies Section
