import TemplatePicker, { type TemplatePickerOptions } from 'corvane/controls/editing/TemplatePicker'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type { Section } from '../controls'

type Color = [number, number, number, number]
const outline = (color: Color) => ({ type: 'corvaneSLS', style: 'corvaneSLSSolid', color, width: 1 })
const symbols = {
  Point: (color: Color) => ({
    type: 'corvaneSMS',
    style: 'corvaneSMSCircle',
    size: 10,
    color,
    outline: outline([255, 255, 255, 255]),
  }),
  Polyline: (color: Color) => ({ ...outline(color), width: 3 }),
  Polygon: ([r, g, b]: Color) => ({
    type: 'corvaneSFS',
    style: 'corvaneSFSSolid',
    color: [r, g, b, 110],
    outline: outline([r, g, b, 255]),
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

const furniture = () =>
  makeLayer('Street furniture', 'Point', {
    Bench: 'Point',
    'Bicycle stand': 'Point',
    'Drinking fountain for people and dogs': 'Point',
    'Litter bin': 'Point',
  })
const closures = () =>
  makeLayer('Closures', 'Polyline', { 'Whole road': 'Line', 'Sidewalk by hand': 'Freehand' })
const greenery = () =>
  makeLayer('Greenery', 'Polygon', {
    Lawn: 'Polygon',
    'Round flower bed': 'Circle',
    'Oval flower bed': 'Ellipse',
    'Shrubs by hand': 'Freehand',
    Playground: 'Rectangle',
    'Way out': 'RightArrow',
  })

export default ((show) => {
  const picker = (options: TemplatePickerOptions) => new TemplatePicker(options)
  show('by layer', picker({ featureLayers: [furniture(), closures(), greenery()] }), { width: 330 })
  show('all together', picker({ featureLayers: [furniture(), closures()], grouping: false }), { width: 330 })
  show('in one row', picker({ featureLayers: [greenery()], rows: 1, grouping: false }), { width: 330 })
  const many = Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`Sign ${index + 1}`, 'Point']))
  const style = 'block-size: 300px'
  show('200 templates', picker({ featureLayers: [makeLayer('Signs', 'Point', many)], style }), { width: 330 })
  const items = (['Point', 'Polygon'] as const).map((label) => ({
    label,
    description: 'Without a layer',
    symbol: fromJson(symbols[label]([43, 108, 176, 255])),
  }))
  show('without layers', picker({ items }), { width: 330 })
  show('no templates', picker({ featureLayers: [] }), { width: 330 })
}) satisfies Section
