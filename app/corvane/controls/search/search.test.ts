import { describe, expect, it } from 'vitest'
import Point from '../../geometry/Point'
import Polygon from '../../geometry/Polygon'
import Polyline from '../../geometry/Polyline'
import representativePoint from '../../geometry/representativePoint'
import Graphic from '../../graphic'
import FeatureLayer from '../../layers/FeatureLayer'
import { getAvailableThemes, getSchemes } from '../../styles/basic'
import { normalizeCoordinates, readCoordinates, swapCoordinates } from './coordinates'
import createWhereClause from './createWhereClause'
import { highlightMatches } from './menus'
import requestAll from './requestAll'
import sortResponses from './sortResponses'
import toResult, { type ResponseItem } from './toResult'
import type { SearchSource } from './types'

const field = (name: string, type: string, names?: Record<string, string | number>) => ({
  name,
  type: `corvaneFieldType${type}`,
  domain: names && {
    type: 'codedValue' as const,
    codedValues: Object.entries(names).map(([label, code]) => ({ name: label, code })),
  },
})
const layer = new FeatureLayer({
  layerDefinition: {
    objectIdField: 'ID',
    displayField: 'STATE',
    geometryType: 'corvaneGeometryPoint',
    fields: [
      field('ID', 'OID'),
      field('NAME', 'String'),
      field('FLOORS', 'SmallInteger'),
      field('STATE', 'Integer', { Open: 1, 'Still open': 10, Closed: 11 }),
      field('ZONE', 'String', { "Mayor's land": "M'1" }),
      field('BUILT', 'Date'),
      field('KEY', 'GUID'),
      field('SHAPE', 'Geometry'),
      field('2024', 'Integer'),
    ],
  },
  featureSet: { features: [] },
})

describe('the condition for a typed text', () => {
  const guid = '{A5218420-FC64-447B-AB76-256629BB72FB}'
  const cases: [text: string, field: string, clause: string | null, isExact?: boolean][] = [
    ["O'Brien", 'NAME', "UPPER(NAME) LIKE '%O''BRIEN%'"],
    ['"O’Brien"', 'NAME', `(UPPER(NAME) LIKE '%"O’BRIEN"%' OR UPPER(NAME) LIKE '%"O''BRIEN"%')`],
    ["O'Brien", 'NAME', "NAME = 'O''Brien'", true],
    ['50%!', 'NAME', "UPPER(NAME) LIKE '%50!%!!%' ESCAPE '!'"],
    ['Go!', 'NAME', "UPPER(NAME) LIKE '%GO!%'"],
    ['12 Main Street', 'FLOORS', 'FLOORS = 12'],
    ['1,200', 'FLOORS', 'FLOORS = 1200'],
    ['Infinity', 'FLOORS', null],
    ['1 or 1=1', 'ID', 'ID = 1'],
    ['x or 1=1', 'ID', null],
    ['open', 'STATE', 'STATE = 1 or STATE = 10'],
    ['Open', 'STATE', 'STATE = 1', true],
    ['1', 'STATE', null],
    ["mayor's", 'ZONE', "ZONE = 'M''1'"],
    ['soon', 'BUILT', null],
    [guid, 'KEY', `KEY = '${guid}'`],
    ["' or 1=1", 'KEY', null],
    ['x', 'SHAPE', null],
    ['2024', '2024', '"2024" = 2024'],
    ['', 'NAME', null],
  ]
  it.each(cases)('%s in %s: %s', (text, name, clause, isExact) => {
    expect(createWhereClause(text, layer, [name], isExact)).toBe(clause)
  })

  it("a date matches the whole day in the user's time zone, and conditions for several fields are combined", () => {
    expect(createWhereClause('2026-05-03', layer, ['BUILT', 'KEY', 'FLOORS'])).toBe(
      "(BUILT >= timestamp '2026-05-03 04:00:00' AND BUILT < timestamp '2026-05-04 04:00:00') or FLOORS = 2026",
    )
  })

  it('only hosted services get the prefix N for characters outside Latin-1', () => {
    const createLayer = (url: string) => ({
      url,
      getField: () => layer.getField('NAME'),
      getDomain: () => null,
    })
    const hosted = createLayer('https://a.example/x/y/rest/services/Z/FeatureServer/0')
    expect(createWhereClause('Žižkov', hosted, ['NAME'])).toBe("UPPER(NAME) LIKE N'%ŽIŽKOV%'")
    expect(createWhereClause('Köln', hosted, ['NAME'])).toBe("UPPER(NAME) LIKE '%KÖLN%'")
    expect(
      createWhereClause('Žižkov', createLayer('https://a.example/x/rest/services/Z'), ['NAME']),
    ).not.toContain('N%')
  })
})

describe('the name of a result', () => {
  const location = new Point(1, 2)
  const museum = { Match_addr: 'Museum', Addr_type: 'POI', StAddr: '1 Main St', City: 'Lincoln' }
  const record = (attributes: object) => new Graphic(null, null, { ...attributes })
  const template = { searchTemplate: '${Address}, ${City}' }
  const cases: [name: string, item: ResponseItem, source?: SearchSource, isSuggestion?: boolean][] = [
    ['Museum - 1 Main St, Lincoln', { location, attributes: museum, address: 'x' }],
    ['Museum', { location, attributes: { ...museum, City: '' }, address: 'x' }],
    ['Main St', { location, attributes: {}, address: 'Main St' }],
    ['5 Elm St', { location, address: { Address: '5 Elm St', City: 'Lincoln' } }],
    ['5 Elm St, Lincoln', { location, address: { Address: '5 Elm St', City: 'Lincoln' } }, template],
    [', ', { location, address: 'A text' }, template],
    [
      'Vienna, Austria',
      { location, address: { Address: '', City: 'Vienna', Match_addr: 'Vienna, Austria' } },
      template,
    ],
    ['Vienna', { location, address: { Address: '', Match_addr: 'Vienna' } }],
    ['1,2', { location, address: { Address: '' } }],
    ['Own', { name: 'Own' }],
    ['Still open', record({ STATE: 10 }), { featureLayer: layer }],
    ['12500', record({ FLOORS: 12500 }), { featureLayer: layer, displayField: 'floors' }],
    [
      '0 floors, Open',
      record({ FLOORS: 0, STATE: 1 }),
      {
        featureLayer: layer,
        searchTemplate: '${FLOORS} floors, ${STATE}',
      },
    ],
    ['Hall', record({ NAME: 'Hall' }), { featureLayer: layer, suggestionTemplate: '${NAME}' }, true],
  ]
  it.each(cases)('%s', (name, item, source, isSuggestion) => {
    expect(toResult(item, { source, zoomScale: 1000, isSuggestion })).toMatchObject({ name })
  })
})

it('coordinates can be swapped if they are valid in both orders', () => {
  const readPair = (name: string, Addr_type = 'LatLong') =>
    readCoordinates({ feature: new Graphic(new Point(0, 0), null, { Addr_type }), extent: null, name })
  expect(readPair('34.5 -118.2')).toEqual([34.5, -118.2])
  expect([readPair('34.5 -118.2', 'POI'), readPair('34.5'), readPair('a b'), readPair('1  2')]).toEqual([
    null,
    null,
    null,
    null,
  ])
  expect(swapCoordinates([34.5, -118.2])).toEqual([-118.2, 34.5])
  expect([swapCoordinates([200, 45]), swapCoordinates([10, 10]), swapCoordinates([-118.2, 34.5])]).toEqual([
    null,
    null,
    null,
  ])
})

it.each([
  ['40.81, -96.7', '40.81 -96.7'],
  ['40,81  -96,7', '40.81 -96.7'],
  ['40,81;-96,7', '40.81 -96.7'],
  ['٤٠٫٨١  -٩٦٫٧', '40.81 -96.7'],
  // As the map's coordinate display shows them.
  ['40,813  -96,703 Grad', '40.813N 96.703W'],
  ['40° 48′ 46,8″ N  96° 42′ 10,8″ W', '40.813N 96.703W'],
  ['40°48’46.8”N 96°42’10.8”W', '40.813N 96.703W'],
  ["40°48'46.8''N 96°42'10.8''W", '40.813N 96.703W'],
  ['40° 48’ 46,8 » N  96° 42’ 10,8 » W', '40.813N 96.703W'],
  ["N 40° 48.78' W 096° 42.18'", '40.813N 96.703W'],
  ['N 40° 48.780 W 096° 42.180', '40.813N 96.703W'],
  ['40 48,78N, 96 42,18W', '40.813N 96.703W'],
  ['N40.813, W96.703', '40.813N 96.703W'],
  ...[
    '12 14 Broadway',
    '12 Main Street',
    'N 27 W 30',
    '0436.5N 07404.9W',
    '1.234.567,8  901.234,5 Meter',
    '68508',
  ].map((text) => [text, text]),
])('converts "%s" to "%s" for geocoding services', (text, normalized) => {
  expect(normalizeCoordinates(text!)).toBe(normalized)
})

it('a shape is represented by a point on it', () => {
  const square = (x: number, size: number) => [
    ...[
      [x, 0],
      [x + size, 0],
      [x + size, size],
      [x, size],
      [x, 0],
    ],
  ]
  // A bay that opens to the east, where there is also an island.
  const bay = [
    [0, 0],
    [9, 0],
    [9, 2],
    [1, 2],
    [1, 7],
    [9, 7],
    [9, 9],
    [0, 9],
    [0, 0],
  ]
  const findPoint = (rings: number[][][]) => representativePoint(new Polygon({ rings }))
  expect(findPoint([square(20, 1), square(0, 4)])).toMatchObject({ x: 2, y: 2 })
  expect(findPoint([bay, square(20, 1)])).toMatchObject({ x: 0.5 })
  expect(
    representativePoint(
      new Polyline({
        paths: [
          [
            [0, 0],
            [5, 5],
            [9, 0],
          ],
        ],
      }),
    ),
  ).toMatchObject({ x: 5, y: 5 })
  expect(representativePoint(new Polygon({ rings: [] }))).toBe(null)
})

it('results and errors are sorted by source', () => {
  const [error, result] = [new Error('gone'), { name: 'a', feature: null, extent: null }]
  expect(sortResponses([[result], error, undefined, [result, result]], 'all', 'x')).toEqual({
    activeSourceIndex: 'all',
    value: 'x',
    numResults: 3,
    numErrors: 1,
    errors: { 1: error },
    results: { 0: [result], 3: [result, result] },
  })
  expect(sortResponses([[]], 2, 'x')).toMatchObject({ numResults: 0, errors: null, results: null })
})

it("a source that doesn't respond delays the others only briefly", async () => {
  let isAborted = false
  const never = (signal: AbortSignal) => {
    signal.addEventListener('abort', () => (isAborted = true))
    return new Promise<never>(() => {})
  }
  const responses = await requestAll([never, async () => 'a', async () => undefined], {
    first: 60_000,
    others: 20,
  })
  expect(responses).toEqual([expect.any(Error), 'a', undefined])
  expect(isAborted).toBe(true)
})

it('the typed text is bold in suggestions, even with special characters', () => {
  const markMatches = (text: string, typed: string) =>
    highlightMatches(text, typed).map((part) => (typeof part === 'string' ? part : `*${part.textContent}*`))
  expect(markMatches('Main Street, Maine', 'main')).toEqual(['*Main*', ' Street, ', '*Main*', 'e'])
  expect(markMatches('A (b.) c', '(b.)')).toEqual(['A ', '*(b.)*', ' c'])
  expect(markMatches('<b>', ' ')).toEqual(['<b>'])
})

it('each basemap has its own colors for results', () => {
  const scheme = (basemap: string, geometryType: string) =>
    getSchemes({ theme: 'default', basemap, geometryType })?.primaryScheme
  const area = scheme('topo', 'corvaneGeometryPolygon')!
  expect([area.color.toRgb(), area.opacity, area.outline!.color.toRgb()]).toEqual([
    [227, 139, 79],
    0.8,
    [255, 255, 255],
  ])
  area.color.setColor('red')
  expect(scheme('topo', 'polygon')!.color.toRgb()).toEqual([227, 139, 79])
  expect(scheme('dark-gray', 'point')).toMatchObject({ opacity: 1, size: 8, outline: { color: { r: 26 } } })
  expect([scheme('topo', 'polyline'), scheme('mine', 'point')]).toEqual([undefined, undefined])
  expect([getAvailableThemes('satellite')[0]!.basemaps.length, getAvailableThemes('x')]).toEqual([10, []])
})
