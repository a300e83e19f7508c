import { coded } from '../../database/fields'
import closures from '../../database/tables/closures'
import furniture, { furnitureKinds } from '../../database/tables/furniture'
import greenery, { greeneryKinds } from '../../database/tables/greenery'
import lamps from '../../database/tables/lamps'
import signs, { type Sign, signs as signTexts } from '../../database/tables/signs'
import source from '../source'
import { type Color, fill, line, marker, simple, textSymbol, uniqueValues } from '../symbols'
import template from '../template'
import type { ServiceEntry, TypeEntry } from '../types'

const white: Color = [255, 255, 255, 255]
const blue: Color = [35, 90, 170, 255]
const red: Color = [190, 40, 40, 255]

/** White text on the sign's color, or black on white for speed limits. */
function signSymbol(sign: Sign) {
  const [text] = signTexts[sign]
  if (sign.startsWith('speed'))
    return textSymbol(text, [30, 30, 30, 255], 10, { weight: 'bold', halo: white, haloSize: 3 })
  const halo = sign === 'stop' || sign === 'yield' ? red : blue
  return textSymbol(text, white, sign === 'stop' || sign === 'yield' ? 8 : 11, {
    weight: 'bold',
    halo,
    haloSize: 3,
  })
}

const signCodes = Object.keys(signTexts) as Sign[]

const furnitureColors: Color[] = [
  [150, 95, 50, 255],
  [90, 95, 100, 255],
  [40, 120, 180, 255],
  [30, 160, 170, 255],
  [90, 150, 60, 255],
]
const furnitureStyles = ['Square', 'Circle', 'Diamond', 'Circle', 'Square']

const closureColors: Record<string, [string, Color]> = {
  road: ['Entire road', [190, 30, 45, 255]],
  lane: ['One lane', [235, 125, 30, 255]],
  sidewalk: ['Sidewalk', [225, 180, 40, 255]],
}

const greeneryColors: Record<string, Color> = {
  lawn: [150, 205, 120, 170],
  flowers: [230, 130, 170, 170],
  shrubs: [70, 140, 80, 170],
  playground: [240, 200, 100, 170],
}

/** The types of care for each kind of greenery. */
const care: Record<string, Record<string, string>> = {
  lawn: { short: 'Mowed short', meadow: 'Meadow, mowed twice' },
  flowers: { summer: 'Summer annuals', lasting: 'Perennials' },
  shrubs: { cut: 'Pruned every fall', free: 'Natural growth' },
  playground: { sand: 'Sand replaced', bark: 'Wood chips refilled' },
}

function greeneryType(kind: string, name: string): TypeEntry {
  const type = { id: kind, name, domains: { CARE: coded(`${name} care`, care[kind]) } }
  const [defaultCare] = Object.keys(care[kind])
  const createTemplate = (title: string, tool: string, description?: string) =>
    template(title, tool, { KIND: kind, CARE: defaultCare, ROUNDS: 12 }, description)
  const extraTemplates = {
    lawn: [createTemplate('Remaining lawn', 'AutoCompletePolygon', 'Fills the gap next to existing areas')],
    flowers: [createTemplate('Round flower bed', 'Circle'), createTemplate('Oval flower bed', 'Ellipse')],
    shrubs: [createTemplate('Freehand shrubs', 'Freehand')],
    playground: [createTemplate('Rectangular playground', 'Rectangle')],
  }
  return {
    ...type,
    templates: [createTemplate(name, 'Polygon'), ...extraTemplates[kind as keyof typeof extraTemplates]],
  }
}

const service: ServiceEntry = {
  name: 'PublicSpace',
  description: 'Signs, furniture, street lamps, closures and greenery in streets and parks',
  copyright: 'Fictional data',
  kinds: ['MapServer', 'FeatureServer'],
  editable: true,
  layers: [
    {
      id: 0,
      name: 'Signs',
      description: 'Signs drawn with their text',
      ...source(signs),
      displayField: 'SIGN',
      renderer: uniqueValues(
        'SIGN',
        signCodes.map((sign) => [sign, signTexts[sign][1], signSymbol(sign)]),
      ),
      typeIdField: 'SIGN',
      types: signCodes.map((sign) => ({
        id: sign,
        name: signTexts[sign][1],
        domains: { STANDS_ON: { type: 'inherited' }, STATE: { type: 'inherited' } },
        templates: [template(signTexts[sign][1], 'Point', { SIGN: sign, STANDS_ON: 'post', STATE: 'good' })],
      })),
    },
    {
      id: 1,
      name: 'Street furniture',
      description: 'Benches, trash cans, bicycle racks and more, each with its own models',
      ...source(furniture),
      displayField: 'KIND',
      hasAttachments: true,
      renderer: uniqueValues(
        'KIND',
        Object.entries(furnitureKinds).map(([code, { name }], index) => [
          code,
          name,
          { ...marker(furnitureColors[index], 9), style: `corvaneSMS${furnitureStyles[index]}` },
        ]),
      ),
      typeIdField: 'KIND',
      types: Object.entries(furnitureKinds).map(([code, { name, models, capacity }]) => ({
        id: Number(code),
        name,
        domains: {
          MODEL: coded(
            `${name} model`,
            models.map((model, index) => [index + 1, model]),
          ),
          STATE: { type: 'inherited' },
          ...(capacity && { PLACES: { type: 'range', name: `${name} places`, range: capacity } }),
        },
        templates: models.map((model, index) =>
          template(`${name}: ${model.toLowerCase()}`, 'Point', {
            KIND: Number(code),
            MODEL: index + 1,
            PLACES: capacity?.[0] ?? null,
            STATE: 'good',
          }),
        ),
      })),
    },
    {
      id: 2,
      name: 'Street lamps',
      ...source(lamps),
      displayField: 'LAMP_NO',
      hasAttachments: true,
      renderer: simple(marker([240, 190, 60, 255], 6, [110, 85, 30, 255]), 'Street lamp'),
      templates: [template('Street lamp', 'Point', { LAMP_NO: 'new', LIGHT: 'led', WATTS: 60 })],
    },
    {
      id: 3,
      name: 'Closures',
      ...source(closures),
      displayField: 'REASON',
      renderer: uniqueValues(
        'CLOSED',
        Object.entries(closureColors).map(([code, [name, color]]) => [code, name, line(color, 5)]),
      ),
      typeIdField: 'CLOSED',
      types: Object.entries(closureColors).map(([code, [name]]) => ({
        id: code,
        name,
        domains: { DETOUR: code === 'road' ? { type: 'inherited' } : coded('NoDetour', { none: 'None' }) },
        templates: [
          template(name, 'Line', { CLOSED: code, DETOUR: code === 'road' ? 'signed' : 'none' }),
          ...(code === 'sidewalk'
            ? [template('Freehand sidewalk', 'Freehand', { CLOSED: code, DETOUR: 'none' })]
            : []),
        ],
      })),
    },
    {
      id: 4,
      name: 'Greenery',
      description: 'Lawns, flower beds, shrubs and playgrounds',
      ...source(greenery),
      displayField: 'KIND',
      renderer: uniqueValues(
        'KIND',
        Object.entries(greeneryKinds).map(([code, name]) => {
          const [r, g, b] = greeneryColors[code]
          const outline = [r, g, b].map((channel) => Math.round(channel * 0.6))
          return [code, name, fill(greeneryColors[code], [...outline, 255] as Color, 1)]
        }),
      ),
      typeIdField: 'KIND',
      types: Object.entries(greeneryKinds).map(([kind, name]) => greeneryType(kind, name)),
    },
  ],
}
export default service
