import { officeRows, officeTables } from 'rules/tables/office.fixture'
import readMoment from 'rules/time/readMoment'
import { afterEach, expect, inject, it, vi } from 'vitest'
import type Point from '../geometry/Point'
import TimeExtent from '../TimeExtent'
import CSVLayer, { type CSVLayerOptions } from './CSVLayer'
import type { FieldJSON } from './Field'
import whenLoaded from './whenLoaded'

afterEach(() => {
  vi.restoreAllMocks()
})

function respondWith(text: string | Uint8Array<ArrayBuffer>, status = 200, type = 'text/csv'): void {
  vi.spyOn(window, 'fetch').mockImplementation(
    async () => new Response(text, { status, headers: { 'content-type': type } }),
  )
}

const open = (options?: CSVLayerOptions) => whenLoaded(new CSVLayer('/files/places.csv', options))

it('a CSV file loads with its column types, and can be queried', async () => {
  const layer = await whenLoaded(new CSVLayer(`${inject('services')}/files/bicycleCounts.csv`))
  expect(layer.graphics).toHaveLength(16)
  expect(layer.fields.map(({ name, type }) => `${name} ${type.slice(16)}`)).toEqual([
    ...['OBJECTID OID', 'station String', 'street_number String', 'cyclists_per_day Double'],
    ...['since String', 'latitude Double', 'longitude Double'],
  ])
  const { features } = await layer.queryFeatures({ where: "station = 'Old Mill, upper side'" })
  expect(features.map(({ attributes }) => attributes['street_number'])).toEqual(['023'])
  expect([layer.hasService, layer.geometryType]).toEqual([false, 'corvaneGeometryPoint'])
})

it.each<[string, string | Uint8Array<ArrayBuffer>, CSVLayerOptions | undefined, unknown]>([
  ['semicolons and decimal commas', 'Name;Lat;Lon\nA;40,5;-96,25\n', undefined, ['A', -96.25, 40.5]],
  ['separators in names', '"Name";"a, b, c, d";y;x\nA;;1;2\n', undefined, ['A', 2, 1]],
  ['tabs', 'Name\tlatitude\tlongitude\nA\t1\t2\n', { columnDelimiter: '\t' }, ['A', 2, 1]],
  [
    'columns that the map specifies',
    'Name,north,east\r\n"A ""b""",1,2',
    { locationInfo: { latitudeFieldName: 'NORTH', longitudeFieldName: 'EAST' } },
    ['A "b"', 2, 1],
  ],
  [
    'columns that the map specifies, next to others that differ only in their case',
    'Name,X,Y,x,y\nA,50,40,1,2\n',
    { locationInfo: { latitudeFieldName: 'y', longitudeFieldName: 'x' } },
    ['A', 1, 2],
  ],
  [
    'a file in an old code page',
    new Uint8Array([...'Name,y,x\n'].map((c) => c.charCodeAt(0)).concat([0xe9, 44, 49, 44, 50, 10])),
    undefined,
    ['é', 2, 1],
  ],
  [
    'a file in a code page for another language',
    // "Имя,y,x" and "Ж", as Russian spreadsheets write them.
    new Uint8Array([0xc8, 0xec, 0xff, 44, 121, 44, 120, 10, 0xc6, 44, 49, 44, 50, 10]),
    { layerDefinition: { fields: [{ name: 'Имя', type: 'corvaneFieldTypeString' }] } },
    ['Ж', 2, 1],
  ],
  ['a record without a location', 'Name,y,x\nB,,\nA,1,2\n', undefined, ['A', 2, 1]],
])('reads %s', async (_, text, options, expected) => {
  respondWith(text)
  const { graphics } = await open(options)
  const { attributes, geometry } = graphics.find(({ geometry }) => geometry)!
  const { x, y } = geometry as Point
  expect([attributes['Name'] ?? attributes['Имя'], x, y]).toEqual(expected)
})

it.each<[string, string, number, string, CSVLayerOptions | undefined, RegExp]>([
  ['is missing', 'Not Found', 404, 'text/plain', undefined, /404/],
  [
    'is a web page',
    '<!DOCTYPE html><p>Sign in</p>',
    200,
    'text/html',
    undefined,
    /a web page instead of data/,
  ],
  [
    'is an error response',
    '{"error":{"code":500,"message":"Broken"}}',
    200,
    'application/json',
    undefined,
    /Broken/,
  ],
  ['is cut off in a record', 'Name,y,x\nA,1,2\nB,1', 200, 'text/csv', undefined, /Part of it may be missing/],
  [
    'is cut off in a quoted cell',
    'Name,y,x\nA,1,2\n"B',
    200,
    'text/csv',
    undefined,
    /Part of it may be missing/,
  ],
  ['is empty', '', 200, 'text/csv', undefined, /empty/],
  [
    'has no coordinates',
    'Name,Size\nA,1\n',
    200,
    'text/csv',
    undefined,
    /latitude and longitude.*: Name, Size/,
  ],
  [
    'has coordinates in meters',
    'y,x\n4982349,-10768213\n',
    200,
    'text/csv',
    undefined,
    /coordinates in degrees/,
  ],
  [
    'lacks a column that the map specifies',
    'Name,y,x\nA,1,2\n',
    200,
    'text/csv',
    { locationInfo: { latitudeFieldName: 'North' } },
    /no column "North".*: Name, y, x/,
  ],
])('loading fails with a reason when the file %s', async (_, text, status, type, options, message) => {
  respondWith(text, status, type)
  await expect(open(options)).rejects.toThrow(message)
})

it.each(Object.entries(officeTables))(
  'reads dates and numbers in their local format: %s',
  async (_, text) => {
    respondWith(text)
    const fields = [{ name: 'Built', type: 'corvaneFieldTypeDate' }]
    const { graphics } = await open({ layerDefinition: { fields } })
    const expected = officeRows.map((row) => ({ ...row, Built: row.Built && readMoment(row.Built) }))
    expect(graphics.map(({ attributes: { OBJECTID: _, ...attributes } }) => attributes)).toEqual(expected)
  },
)

it('columns whose names differ only in their case are told apart', async () => {
  respondWith('NAME,name,y,x\nA,7,1,2\nB,8,1,2\n')
  const fields = [{ name: 'name', type: 'corvaneFieldTypeInteger' }]
  const layer = await open({ layerDefinition: { fields } })
  const { features } = await layer.queryFeatures({ where: 'name = 7' })
  expect(features.map(({ attributes }) => attributes['NAME'])).toEqual(['A'])
})

it("columns have the types that the map specifies, and values that don't fit are null", async () => {
  respondWith('No;Since;Size;y;x\n051;31.12.2025;5;1;2\nca 5;2009;6;1;2\nunter 10;ca 5;7;1;2\n')
  const fields = [
    { name: 'No', type: 'corvaneFieldTypeInteger' },
    { name: 'Since', type: 'corvaneFieldTypeDate' },
    { name: 'Size', alias: 'Size in m²' } as FieldJSON,
  ]
  const { graphics } = await open({ layerDefinition: { fields } })
  expect(graphics.map(({ attributes }) => Object.values(attributes).slice(1, 4))).toEqual([
    [51, new Date(2025, 11, 31).getTime(), 5],
    [null, new Date(2009, 0, 1).getTime(), 6],
    [null, null, 7],
  ])
})

it('a refresh reads columns as the first load did, whatever they contain by then', async () => {
  respondWith(
    'Day,No,Size,Since,y,x\n2023-06-13,12-3-2024,5,1/2/2025,1,2\n2023-06-14,15-6-2023,6,31/12/2025,1,2\n',
  )
  const fields = [{ name: 'Since', type: 'corvaneFieldTypeDate' }]
  const layer = await open({ layerDefinition: { fields } })
  const valuesOf = () => Object.values(layer.graphics.at(-1)!.attributes).slice(1, 5)
  expect(valuesOf()).toEqual(['2023-06-14', '15-6-2023', 6, new Date(2025, 11, 31).getTime()])
  const { features } = await layer.queryFeatures({ where: "Day = '2023-06-13'" })
  expect(features).toHaveLength(1)
  respondWith('Day,No,Size,Since,y,x\n7,8,closed,1/2/2025,1,2\n')
  layer.refresh()
  await expect.poll(() => layer.graphics.length).toBe(1)
  expect(valuesOf()).toEqual(['7', '8', 'closed', new Date(2025, 1, 1).getTime()])
  respondWith('Day,No,Size,Since,y,x\n7,8,+49 906 431,1/2/2025,1,2\n')
  layer.refresh()
  await expect.poll(() => valuesOf()[2]).toBe('+49 906 431')
})

it('a column with leading zeros becomes text on refresh, unless the map specifies numbers', async () => {
  respondWith('Code,No,y,x\n10115,1,1,2\n')
  const layer = await open({ layerDefinition: { fields: [{ name: 'No', type: 'corvaneFieldTypeInteger' }] } })
  const refresh = async (text: string) => {
    const [old] = layer.graphics
    respondWith(text)
    layer.refresh()
    await expect.poll(() => layer.graphics[0]).not.toBe(old)
    return layer.graphics.map(({ attributes: { Code, No } }) => [Code, No])
  }
  expect(await refresh('Code,No,y,x\n10115,007,1,2\n07030,8,1,2\n')).toEqual([
    ['10115', 7],
    ['07030', 8],
  ])
  expect(await refresh('Code,No,y,x\n10115,0.5,1,2\n0,00,1,2\n')).toEqual([
    [10115, 0.5],
    [0, 0],
  ])
})

it('numbers with commas between the thousands stay text', async () => {
  respondWith('People,y,x\n"1,234",1,2\n950,3,4\n')
  const { graphics } = await open()
  expect(graphics.map(({ attributes }) => attributes['People'])).toEqual(['1,234', '950'])
})

it("a refresh doesn't restore a map's filter that was removed", async () => {
  respondWith('Name,y,x\nA,1,2\nB,3,4\n')
  const layer = await open({ layerDefinition: { definitionExpression: "Name = 'A'" } })
  expect(layer.getDefinitionExpression()).toBe("Name = 'A'")
  layer.setDefinitionExpression(null)
  const [old] = layer.graphics
  layer.refresh()
  await expect.poll(() => layer.graphics[0]).not.toBe(old)
  expect(layer.getDefinitionExpression()).toBeNull()
})

it("a refresh during the first load doesn't read the file twice", async () => {
  respondWith('Name,y,x\nA,1,2\n')
  const layer = new CSVLayer('/files/places.csv')
  layer.refresh()
  await whenLoaded(layer)
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(layer.graphics).toHaveLength(1)
  expect(fetch).toHaveBeenCalledOnce()
})

it('features stay on the map until the file can be read again', async () => {
  respondWith('Name,y,x\nA,1,2\n')
  const layer = await open()
  respondWith('', 500)
  layer.refresh()
  await expect.poll(() => layer.drawingError).toBeTruthy()
  expect(layer.graphics).toHaveLength(1)
  respondWith('Name,y,x\nA,1,2\nB,3,4\n')
  layer.refresh()
  await expect.poll(() => layer.graphics.length).toBe(2)
  expect(layer.drawingError).toBeNull()
})

it("dates are in the user's time zone, and a record without an end date never ends", async () => {
  respondWith('Name,Lat,Lon,Since,Until\nA,1,2,2009-01-01,\nB,1,2,2009-01-01,2010-06-30\n')
  const fields = ['Since', 'Until'].map((name) => ({ name, type: 'corvaneFieldTypeDate' }))
  const timeInfo = { startTimeField: 'Since', endTimeField: 'Until' }
  const layer = await open({ layerDefinition: { fields, timeInfo } } as CSVLayerOptions)
  expect(layer.graphics.map(({ attributes }) => attributes['Since'])).toEqual(
    Array(2).fill(new Date(2009, 0, 1).getTime()),
  )
  const timeExtent = new TimeExtent(new Date(2015, 0, 1), new Date(2016, 0, 1))
  const { features } = await layer.queryFeatures({ timeExtent })
  expect(features.map(({ attributes }) => attributes['Name'])).toEqual(['A'])
})
