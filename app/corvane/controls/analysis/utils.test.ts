import readWhere from 'rules/where/readWhere'
import { afterEach, expect, inject, test, vi } from 'vitest'
import { substitute } from '../../lang'
import FeatureLayer from '../../layers/FeatureLayer'
import type { FeatureCollectionJSON } from '../../layers/features/description'
import whenLoaded from '../../layers/whenLoaded'
import TimeExtent from '../../TimeExtent'
import Select from './form/Select'
import serializeLayer from './serializeLayer'
import { travelModeCache } from './shared/travelModes'
import utils from './utils'

afterEach(() => document.body.replaceChildren())

test('escapes the texts of a service, and sanitizes the markup around them', () => {
  const report = (message: string | string[], style: string, options = {}) =>
    utils.buildReport([{ message, style, ...options }], { known: '${n} found', parts_1: 'second' })
  expect(report('<b>5 & 6</b>', '<p></p>')).toBe('<p>&lt;b&gt;5 &amp; 6&lt;/b&gt;</p>')
  expect(report('', '<p></p>', { messageCode: 'known', params: { n: '<i>7</i>' } })).toBe(
    '<p>&lt;i&gt;7&lt;/i&gt; found</p>',
  )
  expect(report('Done', '<p onclick="alert(1)"></p><img src="x" onerror="alert(1)">')).not.toMatch(/on\w+=/)
  expect(report(['a', 'b', 'dropped'], '<p></p><p></p>', { messageCode: 'parts' })).toBe(
    '<p>a</p><p>second</p>',
  )
  expect(report('$& and $1', '<hr>')).toBe('$&amp; and $1<hr>')
})

const services = inject('services')

async function loadLayer(url: string, expression: string | null = null): Promise<FeatureLayer> {
  const layer = new FeatureLayer(url, { definitionExpression: expression, resourceInfo: description })
  await expect.poll(() => layer.loaded).toBe(true)
  return showTime(layer, new Date(2026, 4, 3, 14, 5, 6))
}

/** Sublayers of a map service aren't on the map themselves, but they show its time, too. */
function showTime(layer: FeatureLayer, start: Date, end?: Date): FeatureLayer {
  return Object.defineProperty(layer, '_time', { value: new TimeExtent(start, end) })
}

const description = {
  type: 'Feature Layer',
  currentVersion: 10.5,
  fields: [],
  timeInfo: { startTimeField: 'BEGUN' },
}

test('a tool only analyzes what the layer shows', async () => {
  const url = `${services}/server/rest/services/Transportation/Traffic/MapServer/0`
  const clause = "BEGUN >= timestamp '2026-05-03 18:05:06'"
  for (const [expression, filter] of [
    [null, clause],
    ["KIND = 'road or rail'", `KIND = 'road or rail' AND ${clause}`],
    ['LANES = 1 or LANES = 2', `(LANES = 1 or LANES = 2) AND ${clause}`],
    [`"l'an" = 1 or KIND = 'road'`, `("l'an" = 1 or KIND = 'road') AND ${clause}`],
  ]) {
    const layer = await loadLayer(`${url}?key=a%26b`, expression)
    expect(utils.constructAnalysisInputLyrObj(layer)).toEqual({ url, filter, key: 'a&b' })
  }
  const [a, b] = [1, 2].map((KIND) => ({ attributes: { KIND }, geometry: { x: 1, y: 1 } }))
  const pageLayer = new FeatureLayer(
    { layerDefinition: description, featureSet: { features: [a!, b!] } },
    { definitionExpression: 'KIND = 2' },
  )
  await expect.poll(() => pageLayer.loaded).toBe(true)
  expect(utils.constructAnalysisInputLyrObj(pageLayer)).toMatchObject({
    featureSet: { features: [{ attributes: { KIND: 2 } }] },
  })
  const hosted = await loadLayer('https://services.orlune.com/x/rest/services/A/FeatureServer/0')
  expect(utils.constructAnalysisInputLyrObj(hosted)).toMatchObject({
    filter: "BEGUN >= '2026-05-03 18:05:06'",
  })
})

test.each([
  [{ startTimeField: '2024' }, [2]],
  [{ endTimeField: 'Bis, ca.' }, [1, 3]],
  [{ startTimeField: '2024', endTimeField: 'Bis, ca.' }, [1, 2, 3]],
])('an analysis by %j covers the time that the map shows, with both ends', async (timeInfo, expected) => {
  const times = [
    [0, 5],
    [10, null],
    [null, 10],
    [11, 20],
    [null, null],
  ]
  const features = times.map(([from, to], index) => ({
    attributes: { OBJECTID: index + 1, 2024: from, 'Bis, ca.': to },
    geometry: { x: 1, y: 1 },
  }))
  const fields = ['2024', 'Bis, ca.'].map((name) => ({ name, type: 'corvaneFieldTypeDate' }))
  const layerDefinition = { ...description, fields, timeInfo, objectIdField: 'OBJECTID' }
  const open = async (source: ConstructorParameters<typeof FeatureLayer>[0]) => {
    const layer = await whenLoaded(new FeatureLayer(source, { resourceInfo: layerDefinition }))
    return utils.constructAnalysisInputLyrObj(showTime(layer, new Date(5), new Date(10)))
  }
  const { filter } = (await open(`${services}/server/rest/services/A/MapServer/0`)) as { filter: string }
  const matches = readWhere(filter, fields)
  const found = features.filter(({ attributes }) => matches(attributes))
  const { featureSet } = (await open({ layerDefinition, featureSet: { features } })) as FeatureCollectionJSON
  for (const list of [found, featureSet!.features!])
    expect(list.map(({ attributes }) => attributes!['OBJECTID'])).toEqual(expected)
})

test('if IDs are texts, only the selected records are sent', async () => {
  const features = ['A1', 'A2'].map((OBJECTID) => ({ attributes: { OBJECTID }, geometry: { x: 1, y: 1 } }))
  const layer = await whenLoaded(new FeatureLayer({ layerDefinition: description, featureSet: { features } }))
  const { featureSet } = JSON.parse(serializeLayer(layer, ['A2'])) as FeatureCollectionJSON
  expect(featureSet!.features).toMatchObject([{ attributes: { OBJECTID: 'A2' } }])
})

test.each([
  ['Counties near cities', ''],
  ['   ', 'requiredValue'],
  ['a/b', 'invalidServiceName'],
  ['half \ud83d', 'invalidServiceName'],
  ['a'.repeat(99), 'invalidServiceNameLength'],
  ['ä'.repeat(60), 'invalidEncodedServiceNameLength'],
] as const)('checking the name "%s" gives the error "%s"', (name, reason) => {
  const textInput = { invalidMessage: '' }
  utils.initI18n()
  expect(utils.validateServiceName(name, { textInput })).toBe(!reason)
  expect(textInput.invalidMessage).toBe(reason && utils.i18n![reason])
})

test('if two layers have the same name, the right one is selected', () => {
  const layers = [{ name: 'Roads' }, { name: 'Roads' }, { name: 'Parks' }]
  const row = () => document.createElement('div')
  const rows = { _titleRow: row(), _analysisLabelRow: row(), _selectAnalysisRow: row() }
  const _analysisSelect = new Select()
  const get = (name: string) => (name === 'inputLayer' ? layers[1] : layers)
  utils.populateAnalysisLayers({ ...rows, _analysisSelect, get }, 'inputLayer', 'inputLayers', {
    chooseLabel: true,
    posIncrement: 2,
  })
  expect(_analysisSelect.getOptions().map(({ value }) => value)).toEqual([-1, 3, 4, 5])
  expect(_analysisSelect.value).toBe(4)
})

const createLayer = (geometryType: string, properties = {}) => ({
  geometryType: `corvaneGeometry${geometryType}`,
  ...properties,
})
const [point, otherPoint, line, area] = [
  ...[createLayer('Point', { id: 'a' }), createLayer('Point', { id: 'b' })],
  ...[
    createLayer('Polyline', { id: 'c' }),
    createLayer('Polygon', { id: 'd', capabilities: 'Query,Extract' }),
  ],
] as const

const withoutId = createLayer('Point', { id: '' })
const ready = { showReadyToUseLayers: true }

test.each([
  ['CreateBuffers', '', [], {}],
  ['PlanRoutes', 'selectPointLayer', [area], {}],
  ['PlanRoutes', 'selectPointLayer', [area, point], { analysisLayer: area }],
  ['CalculateDensity', 'areaFeatureInvalidMsg', [area], {}],
  ['FindHotSpots', 'hotspotsLineFeatureMsg', [line], {}],
  ['FindNearest', 'overlayValidationMsg', [line], { analysisLayer: line }],
  ['FindNearest', '', [line], { analysisLayer: area }],
  ['ConnectOriginsToDestinations', 'odPointMsg', [point], {}],
  ['ConnectOriginsToDestinations', '', [point, otherPoint], { analysisLayer: point }],
  ['ConnectOriginsToDestinations', 'odPointMsg', [point, line], { analysisLayer: point, ...ready }],
  ['ConnectOriginsToDestinations', '', [withoutId, { ...withoutId }], { analysisLayer: withoutId }],
  ['ChooseBestFacilities', 'cblPointMsg', [area], {}],
  ['ChooseBestFacilities', 'cblPointMsg', [point, area], { analysisLayer: point }],
  ['AggregatePoints', '', [point], ready],
  ['AggregatePoints', 'aggregatePolyMsg', [point, otherPoint], {}],
  ['MergeLayers', 'mergeValidationMsg', [point, area], {}],
  ['MergeLayers', '', [line, { ...line, id: 'e' }], {}],
  ['SummarizeWithin', '', [point, area], { analysisLayer: area }],
  ['SummarizeWithin', 'selectPolyLayer', [point, area], { analysisLayer: point }],
  ['ExtractData', '', [point, area], {}],
  ['ExtractData', 'extractValidationMsg', [point], {}],
] as const)(
  'checking the layers for %s returns the message "%s"',
  (toolName, text, featureLayers, options) => {
    const result = utils.isValidAnalysisLayer({ toolName, featureLayers: [...featureLayers], ...options })
    const texts = utils.i18n as unknown as Record<string, string>
    const name = texts[toolName[0]!.toLowerCase() + toolName.slice(1)]
    const validationMessage = text && substitute({ toolName: name }, texts[text])
    expect(result).toEqual({ isValid: !text, validationMessage })
  },
)

test('offers the travel modes of the portal, and escapes their names', async () => {
  const emit = vi.fn()
  const url = `${services}/server/rest/services/Utilities/Routing/GPServer`
  const widget = {
    emit,
    portalUrl: '',
    signInPromise: Promise.resolve(),
    get: () => ({ routingUtilities: { url } }),
    _getSelf: async () => ({}),
  }
  const selectWidget = new Select()
  await utils.populateTravelModes({
    widget,
    selectWidget,
    addStraightLine: true,
    allowmode: 'time',
    selectDefaultMode: true,
  } as never)
  const values = selectWidget.getOptions().map(({ value }) => value)
  expect(values).toEqual(['StraightLine', 'Driving', 'Walking'])
  expect(selectWidget.value).toBe('Driving')
  const kinds = ['StraightLine', 'DrivingTime', 'WalkingTime'].map((kind) =>
    expect.objectContaining({ kind }),
  )
  expect(emit).toHaveBeenCalledWith('travelmodes-added', { travelOptions: kinds })

  travelModeCache.travelModes = [{ name: '<img src=x> Time', type: 'WALK' }]
  await utils.populateTravelModes({ widget, selectWidget, value: '' } as never)
  expect(selectWidget.getOptions()[0]!.label).toBe(
    '<span class="bufferIcon corvaneWalkingTimeIcon"></span>&lt;img src=x&gt; Time',
  )
})

test('without a sign-in, only the straight line is offered', async () => {
  travelModeCache.travelModes = []
  const selectWidget = new Select()
  const widget = { emit: vi.fn(), signInPromise: Promise.reject(new Error('Not signed in')) }
  await utils.populateTravelModes({ widget, selectWidget, addStraightLine: true } as never)
  expect(selectWidget.value).toBe('StraightLine')
})

test('the maximum distance depends on the unit and the kind of travel', () => {
  const validateWidget = { constraints: { min: 0, max: 1 } }
  utils.updateModeConstraints({ validateWidget, type: 'StraightLine', units: 'Kilometers' })
  expect(validateWidget.constraints).toEqual({ min: 0, max: 1609.34 })
  expect(utils.getMaxInputByMode({ type: 'WalkingTime', units: 'Miles' })).toBeUndefined()
})
