import TemplatePicker, { type TemplatePickerOptions } from 'corvane/controls/editing/TemplatePicker'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type { Section } from '../controls'

type Color = [number, number, number, number]
const makeOutline = (color: Color) => ({ type: 'corvaneSLS', style: 'corvaneSLSSolid', color, width: 1 })
const symbols = {
  Point: (color: Color) => ({
    type: 'corvaneSMS',
    style: 'corvaneSMSCircle',
    size: 10,
    color,
    outline: makeOutline([255, 255, 255, 255]),
  }),
  Polyline: (color: Color) => ({ ...makeOutline(color), width: 3 }),
  Polygon: ([r, g, b]: Color) => ({
    type: 'corvaneSFS',
    style: 'corvaneSFSSolid',
    color: [r, g, b, 110],
    outline: makeOutline([r, g, b, 255]),
  }),
}

/** A layer with templates. `templates` gives the drawing tool for each template's name. */
function makeLayer(
  name: string,
  kind: keyof typeof symbols,
  templates: Record<string, string>,
): FeatureLayer {
  const names = Object.keys(templates)
  const color = (index: number): Color => [(40 + 67 * index) % 230, (90 + 41 * index) % 200, 140, 255]
  return new FeatureLayer({
    layerDefinition: {
      name,
      geometryType: `corvaneGeometry${kind}`,
      fields: [{ name: 'KIND', type: 'corvaneFieldTypeString', alias: 'Kind' }],
      drawingInfo: {
        renderer: {
          type: 'uniqueValue',
          field1: 'KIND',
          uniqueValueInfos: names.map((value, index) => ({ value, symbol: symbols[kind](color(index)) })),
        },
      },
      templates: names.map((value) => ({
        name: value,
        description: '',
        drawingTool: `corvaneFeatureEditTool${templates[value]}`,
        prototype: { attributes: { KIND: value } },
      })),
    },
  })
}

const makeFurniture = () =>
  makeLayer('Street furniture', 'Point', {
    Bench: 'Point',
    'Bicycle stand': 'Point',
    'Drinking fountain for people and dogs': 'Point',
    'Litter bin': 'Point',
  })
const makeClosures = () =>
  makeLayer('Closures', 'Polyline', { 'Whole road': 'Line', 'Sidewalk by hand': 'Freehand' })
const makeGreenery = () =>
  makeLayer('Greenery', 'Polygon', {
    Lawn: 'Polygon',
    'Round flower bed': 'Circle',
    'Oval flower bed': 'Ellipse',
    'Shrubs by hand': 'Freehand',
    Playground: 'Rectangle',
    'Way out': 'RightArrow',
  })

export default ((show) => {
  const makePicker = (options: TemplatePickerOptions) => new TemplatePicker(options)
  show('by layer', makePicker({ featureLayers: [makeFurniture(), makeClosures(), makeGreenery()] }), {
    width: 330,
  })
  show('all together', makePicker({ featureLayers: [makeFurniture(), makeClosures()], grouping: false }), {
    width: 330,
  })
  show('in one row', makePicker({ featureLayers: [makeGreenery()], rows: 1, grouping: false }), {
    width: 330,
  })
  const many = Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`Sign ${index + 1}`, 'Point']))
  const style = 'block-size: 300px'
  show('200 templates', makePicker({ featureLayers: [makeLayer('Signs', 'Point', many)], style }), {
    width: 330,
  })
  const items = (['Point', 'Polygon'] as const).map((label) => ({
    label,
    description: 'Without a layer',
    symbol: fromJson(symbols[label]([43, 108, 176, 255])),
  }))
  show('without layers', makePicker({ items }), { width: 330 })
  show('no templates', makePicker({ featureLayers: [] }), { width: 330 })
}) satisfies Section
