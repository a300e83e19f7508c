import { afterAll, afterEach, beforeAll, beforeEach, expect, inject, it, vi } from 'vitest'
import type Popup from '../controls/Popup'
import Extent from '../geometry/Extent'
import Multipoint from '../geometry/Multipoint'
import Point from '../geometry/Point'
import Polyline from '../geometry/Polyline'
import Rect from '../geometry/Rect'
import Graphic from '../graphic'
import kernel from '../kernel'
import FeatureLayer from '../layers/FeatureLayer'
import GraphicsLayer from '../layers/GraphicsLayer'
import ImageParameters from '../layers/ImageParameters'
import KMLLayer from '../layers/KMLLayer'
import type Layer from '../layers/layer'
import OrluneDynamicMapServiceLayer from '../layers/OrluneDynamicMapServiceLayer'
import OrluneImageServiceLayer from '../layers/OrluneImageServiceLayer'
import OrluneImageServiceVectorLayer from '../layers/OrluneImageServiceVectorLayer'
import OrluneTiledMapServiceLayer from '../layers/OrluneTiledMapServiceLayer'
import RasterLayer from '../layers/RasterLayer'
import VectorTileLayer from '../layers/VectorTileLayer'
import WebTiledLayer from '../layers/WebTiledLayer'
import WMSLayer from '../layers/WMSLayer'
import whenLoaded from '../layers/whenLoaded'
import CorvaneMap from '../map'
import { fromJson } from '../renderers/jsonUtils'
import SimpleRenderer from '../renderers/SimpleRenderer'
import SpatialReference from '../SpatialReference'
import CartographicLineSymbol from '../symbols/CartographicLineSymbol'
import SimpleFillSymbol from '../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import TextSymbol from '../symbols/TextSymbol'
import TimeExtent from '../TimeExtent'
import GPResultImageLayer from './GPResultImageLayer'
import PrintParameters from './PrintParameters'
import PrintTask, { type PrintDefinition, type PrintedLayer } from './PrintTask'
import PrintTemplate from './PrintTemplate'

const services = inject('services')
const server = `${services}/server/rest/services`
const printer = `${services}/server/rest/services/Printing/GPServer/Print`

let map: CorvaneMap
let parameters: PrintParameters
/** The parameters that the print service receives, and its responses by operation. */
let sentParameters: Record<string, string>
let responses: Record<string, object>
const realFetch = globalThis.fetch

beforeAll(() => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [10, 50], zoom: 4 })
  map.loadNow()
})
beforeEach(() => {
  parameters = Object.assign(new PrintParameters(), { map })
  sentParameters = {}
  responses = {
    execute: { results: [{ paramName: 'x', dataType: 'GPDataFile', value: { url: 'a.png' } }], messages: [] },
  }
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    if (!String(input).startsWith(printer)) return realFetch(input, init)
    sentParameters = Object.fromEntries((init?.body as URLSearchParams) ?? [])
    const operation = String(input)
      .slice(printer.length + 1)
      .replace(/\?.*/, '')
    return Response.json(responses[operation] ?? { error: { code: 500, message: `No ${operation}.` } })
  })
})
afterEach(() => {
  vi.restoreAllMocks()
  kernel.id.destroyCredentials()
  map.graphics.clear()
  for (const layer of map.layers) map.removeLayer(layer)
})
afterAll(() => {
  map.destroy()
  map.container.remove()
})

async function print(task = new PrintTask(printer)): Promise<PrintDefinition> {
  await task.execute(parameters)
  return JSON.parse(sentParameters['Web_Map_as_JSON']!)
}

async function addLayer<T extends Layer>(layer: T): Promise<T> {
  const updated = new Promise((resolve) => layer.once('update-end', resolve))
  map.addLayer(await whenLoaded(layer))
  if (layer.url) await updated
  return layer
}

it('sends the map with the settings of the template, and returns the printed file', async () => {
  const complete = vi.fn()
  const task = new PrintTask(printer)
  task.on('complete', complete)
  const result = await task.execute(parameters)
  expect(result.url).toBe('a.png')
  expect(complete).toHaveBeenCalledWith({ result })
  expect(sentParameters).toMatchObject({ f: 'json', Format: 'PNG32', Layout_Template: 'MAP_ONLY' })
  const definition = JSON.parse(sentParameters['Web_Map_as_JSON']!)
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions()
  const reader = {
    language: expect.stringMatching(/^en/),
    timeZone,
    missing: [],
    texts: expect.objectContaining({ legendContinued: 'Legend (continued)' }),
  }
  expect(definition).toEqual({
    mapOptions: {
      showAttribution: true,
      extent: map.extent.toJson(),
      spatialReference: map.spatialReference.toJson(),
      scale: map.getScale(),
      reader,
    },
    operationalLayers: [],
    exportOptions: { outputSize: [800, 1100], dpi: 96 },
  })

  const template = new PrintTemplate()
  template.layoutOptions = {
    titleText: 'A & B',
    legendLayers: [],
    scalebarUnit: 'Feet',
    customTextElements: [{ Place: 'x' }],
  }
  Object.assign(template, { preserveScale: false, showAttribution: false, exportOptions: null })
  map.setTimeExtent(new TimeExtent(1, 2))
  const outSpatialReference = new SpatialReference(4326)
  Object.assign(parameters, {
    template,
    outSpatialReference,
    extraParameters: { Format: 'PDF', printFlag: true },
  })
  const { mapOptions, layoutOptions, ...rest } = await print()
  map.setTimeExtent(null)
  expect(sentParameters).toMatchObject({ Format: 'PDF', printFlag: 'true' })
  expect(mapOptions).toEqual({
    showAttribution: false,
    extent: map.extent.toJson(),
    spatialReference: { wkid: 4326 },
    time: [1, 2],
    reader,
  })
  expect(layoutOptions).toEqual({
    titleText: 'A & B',
    customTextElements: [{ Place: 'x' }],
    scaleBarOptions: {
      metricUnit: 'corvaneMeters',
      metricLabel: 'm',
      nonMetricUnit: 'corvaneFeet',
      nonMetricLabel: 'ft',
    },
    legendOptions: { operationalLayers: [] },
  })
  expect(rest).toEqual({ operationalLayers: [] })
})

it('sends the URLs of layers that a service can draw, with the changes that the user has made', async () => {
  const base = await addLayer(new OrluneTiledMapServiceLayer(`${server}/Light/MapServer`, { id: 'base' }))
  base._basemapGalleryLayerType = 'basemap'
  const world = await addLayer(
    new OrluneDynamicMapServiceLayer(`${server}/World/MapServer`, { id: 'world', opacity: 0.5 }),
  )
  world.setVisibleLayers([0, 2])
  world.setLayerDefinitions({ 0: 'POPULATION > 1000000' })
  const cities = new FeatureLayer(`${server}/World/MapServer/0`, {
    id: 'cities',
    definitionExpression: '1=1',
  })
  await addLayer(cities)
  cities.setRenderer(new SimpleRenderer(new SimpleMarkerSymbol()))
  await addLayer(new WMSLayer(`${services}/server/services/World/MapServer/WMSServer?map=a`, { id: 'wms' }))
  await addLayer(new WebTiledLayer(`${server}/Dark/MapServer/tile/{LEVEL}/{row}/\${col}`, { id: 'tiles' }))
  const hidden = await addLayer(new OrluneDynamicMapServiceLayer(`${server}/World/MapServer`, { id: 'no' }))
  hidden.hide()

  const template = new PrintTemplate()
  template.layoutOptions = {}
  template.showLabels = false
  parameters.template = template
  const task = new PrintTask(printer)
  task.layerTransforms.push((layers) => {
    task.allLayerslegend = task.allLayerslegend!.filter(({ id }) => id !== 'wms')
    return layers
  })
  task.definitionTransforms.push((definition) => {
    definition.mapOptions.scale = 5000
    return definition
  })
  const { operationalLayers: layers, layoutOptions, mapOptions } = await print(task)
  expect(mapOptions.scale).toBe(5000)
  expect(layers.map(({ id }) => id)).toEqual(['base', 'world', 'wms', 'tiles', 'cities'])
  expect(layers[0]).toMatchObject({
    url: `${server}/Light/MapServer`,
    layerType: 'OrluneTiledMapServiceLayer',
  })
  expect(layers[1]).toMatchObject({
    opacity: 0.5,
    visibleLayers: [0, 2],
    layerType: 'OrluneMapServiceLayer',
    layers: [
      {
        id: 0,
        layerDefinition: { definitionExpression: 'POPULATION > 1000000', drawingInfo: { showLabels: false } },
      },
      { id: 2, layerDefinition: { drawingInfo: { showLabels: false } } },
    ],
  })
  expect(layers[2]).toMatchObject({
    type: 'WMS',
    visibleLayers: expect.arrayContaining(['0']),
    reference: { wkid: 3857, isNorthFirst: false },
    legends: expect.arrayContaining([expect.objectContaining({ name: '0', url: expect.any(String) })]),
  })
  expect(layers[3]).toMatchObject({
    type: 'WebTiledLayer',
    templateUrl: `${server}/Dark/MapServer/tile/{level}/{row}/{col}`,
    tileInfo: { lods: expect.any(Array) },
  })
  expect(layers[4]).toMatchObject({
    layerType: 'OrluneFeatureLayer',
    layerDefinition: { definitionExpression: '1=1', drawingInfo: { renderer: { type: 'simple' } } },
  })
  expect(layoutOptions!.legendOptions.operationalLayers).toEqual([
    { id: 'cities' },
    { id: 'world', subLayerIds: [0, 2] },
  ])
})

it('sends the URL of a vector tile style, or an image if only the page has the style', async () => {
  const style = `${server}/Streets/VectorTileServer/resources/styles/ground.json`
  await addLayer(new VectorTileLayer(style, { id: 'streets' }))
  expect((await print()).operationalLayers).toEqual([
    expect.objectContaining({ id: 'streets', type: 'VectorTileLayer', styleUrl: style }),
  ])
  map.removeLayer(map.getLayer('streets')!)
  const json = await (await fetch(style)).json()
  json.sources.streets.url = `${server}/Streets/VectorTileServer`
  const localLayer = new VectorTileLayer(URL.createObjectURL(new Blob([JSON.stringify(json)])), { id: 'own' })
  await addLayer(localLayer)
  await expect.poll(() => localLayer.getNode()?.querySelector('canvas')).toBeTruthy()
  expect((await print()).operationalLayers).toEqual([expect.objectContaining({ id: 'own', type: 'image' })])
})

it("sends images of layers that the page draws from a service's values, and of job results", async () => {
  const runoff = `${server}/Runoff/ImageServer`
  const imageLayer = await addLayer(new OrluneImageServiceLayer(runoff, { id: 'drawn' }))
  await addLayer(new OrluneImageServiceVectorLayer(runoff, { id: 'arrows' }))
  await addLayer(new RasterLayer(runoff, { id: 'strength' }))
  await addLayer(new RasterLayer(`${server}/Heights/ImageServer`, { id: 'heights' }))
  const imageParameters = new ImageParameters({ bbox: map.extent })
  const result = new GPResultImageLayer(`${printer}/jobs/j1/results/Hole`, { imageParameters })
  // The images of the job's result come from another service.
  vi.spyOn(result, 'getImageUrl').mockImplementation((...view) => imageLayer.getImageUrl(...view))
  await addLayer(Object.assign(result, { id: 'result' }))
  await expect.poll(() => result._getNodes().length).toBe(1)
  const { operationalLayers } = await print()
  expect(operationalLayers.map(({ id, type, layerType }) => [id, type ?? layerType])).toEqual([
    ['drawn', 'OrluneImageServiceLayer'],
    ['arrows', 'image'],
    ['strength', 'image'],
    ['heights', 'OrluneImageServiceLayer'],
    ['result', 'image'],
  ])
})

it('prints the marker of a feature whose pop-up is open', async () => {
  const { infoWindow } = map
  infoWindow.setMap(map)
  ;(infoWindow as Popup).setFeatures([new Graphic(new Point(10, 50))])
  infoWindow.show(new Point(10, 50))
  const sent = (await print()).operationalLayers
  expect(sent).toMatchObject([{ featureCollection: { layers: [{ featureSet: { features: [{}] } }] } }])
  infoWindow.hide()
  expect((await print()).operationalLayers).toEqual([])
})

it('sends the service of a layer along with the part of it that the screen shows', async () => {
  const cities = new FeatureLayer(`${server}/World/FeatureServer/0`, { id: 'cities' })
  const symbol = new SimpleMarkerSymbol('circle', 10, null, [0, 0, 0]).toJson()
  const byScale = { type: 'sizeInfo', expression: 'view.scale', stops: [{ value: 1e6, size: 9 }] }
  const size = { type: 'sizeInfo', field: 'POPULATION', minDataValue: 0, maxDataValue: 1e6, maxSize: 30 }
  const setMinSize = (minSize: unknown) =>
    cities.setRenderer(fromJson({ type: 'simple', symbol, visualVariables: [{ ...size, minSize }] }))
  cities.setDefinitionExpression('POPULATION > 1000000')
  setMinSize(byScale)
  await addLayer(cities)
  const printLayer = async () => (await print()).operationalLayers[0]!
  expect(await printLayer()).toMatchObject({
    featureCollection: { layers: [expect.anything()] },
    covered: map.extent.toJson(),
    service: {
      url: `${server}/World/FeatureServer/0`,
      layerDefinition: {
        definitionExpression: 'POPULATION > 1000000',
        drawingInfo: { renderer: { visualVariables: [{ minSize: 9, maxSize: 30 }] } },
      },
    },
  })
  // Only the page can draw sizes that are lengths on the ground.
  cities.setRenderer(
    fromJson({ type: 'simple', symbol, visualVariables: [{ ...size, minSize: 1, valueUnit: 'meters' }] }),
  )
  const { covered, service } = await printLayer()
  expect([covered, service]).toEqual([map.extent.toJson(), undefined])
  cities.setRenderer(fromJson({ type: 'heatmap' }))
  expect(await printLayer()).toMatchObject({
    type: 'image',
    service: {
      opacity: 1,
      layerDefinition: { drawingInfo: { renderer: { type: 'heatmap', peak: expect.any(Number) } } },
    },
  })
})

it('sends reference layers on top, and describes clipped, classified, missing, and incomplete layers', async () => {
  const names = new OrluneDynamicMapServiceLayer(`${server}/World/MapServer`, { id: 'names' })
  names._basemapGalleryLayerType = 'reference'
  const cities = new FeatureLayer(`${server}/World/FeatureServer/0`, { id: 'cities' })
  cities.setDefinitionExpression('POPULATION > 5000000')
  const classes = [5_000_000, 40_000_000].map((classMaxValue) => ({ classMaxValue }))
  cities.setRenderer(
    fromJson({ type: 'classBreaks', field: 'POPULATION', minValue: 1, classBreakInfos: classes }),
  )
  await addLayer(names)
  await addLayer(cities)
  cities.setClip(new Rect(100, 0, 300, 200))
  vi.spyOn(map, '_missingLayers').mockReturnValue(['Gone'])
  map.addLayer(Object.assign(new GraphicsLayer({ id: 'late' }), { loaded: false, title: 'Late' }))
  const { mapOptions, operationalLayers } = await print()
  const { xmin, xmax, ymin, ymax } = map.extent
  expect(operationalLayers.map(({ id }) => id)).toEqual(['cities', 'names'])
  const [{ clip, subject, layerDefinition }] = operationalLayers as [PrintedLayer]
  expect(subject).toBe('Population')
  const labels = [{ label: '1 - 5,000,000' }, { label: '5,000,000 - 40,000,000' }]
  expect(layerDefinition).toMatchObject({ drawingInfo: { renderer: { classBreakInfos: labels } } })
  expect(Object.keys(clip!)).toEqual(['xmin', 'ymin'])
  expect(clip!.xmin).toBeCloseTo(xmin + (xmax - xmin) / 4, 0)
  expect(clip!.ymin).toBeCloseTo(ymin + (ymax - ymin) / 3, 0)
  expect(mapOptions.reader!.missing).toEqual(['Gone', 'Late'])

  const notes = await addLayer(new GraphicsLayer({ id: 'notes' }))
  notes.add(new Graphic(new Point(10, 50), new SimpleMarkerSymbol()))
  notes._setDrawingResult(new Error('Half of them came.'))
  expect((await print()).operationalLayers[1]).toMatchObject({
    id: 'notes',
    isSketch: true,
    isIncomplete: true,
  })
  notes._setDrawingResult()
})

it('sends graphics that only the page has, each with its symbol', async () => {
  const drawings = new GraphicsLayer({ id: 'drawings' })
  await addLayer(drawings)
  const outline = new SimpleLineSymbol('solid', [255, 0, 0, 0.5], 2)
  const dashes = new CartographicLineSymbol('dash', 'red', 4, 'round', 'round')
  const point = new Point(10, 50)
  const pin = new SimpleMarkerSymbol('path', 16, null, 'blue')
  pin.path = 'M 100,100 L 120,100 L 110,140 Z'
  // A tool may store values with its graphics that can't be sent.
  const attributes = { a: 1, parts: [drawings] }
  drawings.add(
    new Graphic(new Extent(9, 49, 11, 51, 4326), new SimpleFillSymbol('solid', outline), attributes),
  )
  drawings.add(
    new Graphic(
      new Polyline({
        paths: [
          [
            [9, 49],
            [11, 51],
          ],
        ],
      }),
      dashes,
    ),
  )
  drawings.add(new Graphic(point, pin))
  drawings.add(new Graphic(point, new TextSymbol('Here'), { a: 1 }))
  const hidden = new Graphic(point, pin)
  hidden.hide()
  drawings.add(hidden)
  map.graphics.add(new Graphic(new Multipoint({ points: [[1, 2]] }), new SimpleMarkerSymbol()))
  const { operationalLayers: layers } = await print()
  expect(layers.map(({ id }) => id)).toEqual(['drawings', map.graphics.id])
  const [areas, lines, points, texts, ...others] = layers[0]!.featureCollection!.layers
  expect(others).toEqual([])
  const names = [areas, lines, points, texts].map((part) => part!.layerDefinition.name)
  expect(names).toEqual(['polygonLayer', 'polylineLayer', 'pointLayer', 'textLayer'])
  const getOnlyFeature = (part: typeof areas) => {
    expect(part!.featureSet.features).toHaveLength(1)
    expect(part!.layerDefinition.drawingInfo).toBeUndefined()
    return part!.featureSet.features[0]!
  }
  expect(getOnlyFeature(areas)).toMatchObject({
    attributes: { a: 1 },
    geometry: { rings: [expect.any(Array)], spatialReference: { wkid: 102100 } },
    symbol: { outline: { color: [255, 0, 0, 255], opacity: expect.closeTo(0.5, 2) } },
  })
  const line = getOnlyFeature(lines).symbol!
  expect([line.type, line['cap'], line['join'], line['width']]).toEqual([
    'corvaneSLS',
    undefined,
    undefined,
    3,
  ])
  expect(getOnlyFeature(texts)).toEqual({
    geometry: expect.anything(),
    symbol: expect.objectContaining({ text: 'Here' }),
  })

  const { type, width, height, imageData } = getOnlyFeature(points).symbol! as { [name: string]: unknown }
  expect([type, width, height]).toEqual(['corvanePMS', 12, 12])
  const image = new Image()
  image.src = `data:image/png;base64,${imageData}`
  await image.decode()
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = image.width
  const context = canvas.getContext('2d')!
  context.drawImage(image, 0, 0)
  const alphaAt = (x: number, y: number) =>
    context.getImageData(x * image.width, y * image.height, 1, 1).data[3]
  // The triangle is complete, twice as high as wide, and centered.
  expect([
    alphaAt(0.5, 0.03),
    alphaAt(0.3, 0.03),
    alphaAt(0.5, 0.9),
    alphaAt(0.1, 0.5),
    alphaAt(0.3, 0.9),
  ]).toEqual([...[255, 255, 255, 0, 0]])
})

it('sends a symbol with each feature if its values affect the symbol, and otherwise only the renderer', async () => {
  const features = [10, 20, 30].map((size) => ({
    geometry: { x: 10, y: 50 },
    attributes: { size, ID: size },
  }))
  const collection = {
    layerDefinition: {
      name: 'Trees',
      geometryType: 'corvaneGeometryPoint' as const,
      objectIdField: 'ID',
      fields: [{ name: 'size', type: 'corvaneFieldTypeDouble' }],
      definitionExpression: 'size > 10',
    },
    featureSet: { features },
  }
  const trees = await addLayer(new FeatureLayer(collection, { id: 'trees' }))
  const symbol = new SimpleMarkerSymbol('circle', 10, null, [0, 0, 0]).toJson()
  trees.setRenderer(fromJson({ type: 'simple', symbol }))
  const printTrees = async () => (await print()).operationalLayers[0]!.featureCollection!.layers[0]!
  const plain = await printTrees()
  expect(plain.layerDefinition).toMatchObject({
    name: 'Trees',
    fields: [{ name: 'size', type: 'corvaneFieldTypeDouble' }],
    drawingInfo: { renderer: { type: 'simple', symbol } },
  })
  expect(plain.featureSet.features.map((feature) => [feature.attributes!['size'], feature.symbol])).toEqual([
    [20, undefined],
    [30, undefined],
  ])
  const visualVariables = [
    { type: 'sizeInfo', field: 'size', minDataValue: 10, maxDataValue: 30, minSize: 6, maxSize: 18 },
    {
      type: 'colorInfo',
      field: 'size',
      stops: [
        { value: 10, color: [0, 0, 0, 255] },
        { value: 30, color: [200, 0, 0, 255] },
      ],
    },
  ]
  trees.setRenderer(fromJson({ type: 'simple', symbol, visualVariables }))
  const withSymbols = await printTrees()
  expect(withSymbols.layerDefinition.drawingInfo).toBeUndefined()
  expect(withSymbols.featureSet.features.map((feature) => feature.symbol)).toMatchObject([
    { size: 12, color: [100, 0, 0, 255] },
    { size: 18, color: [200, 0, 0, 255] },
  ])
})

it('sends the labels of a feature collection, with the names of its codes and the formats of its values', async () => {
  const labelingInfo = [{ labelExpression: '[STATE]', where: 'KIND = 1' }]
  const domain = (name: string) => ({ type: 'codedValue' as const, codedValues: [{ code: 2, name }] })
  const types = [{ id: 1, name: 'Oak', domains: { STATE: domain('Green') } }]
  const fields = [
    { name: 'STATE', type: 'corvaneFieldTypeInteger', domain: domain('Good') },
    { name: 'DUE', type: 'corvaneFieldTypeDate', format: { dateFormat: 'shortDate' } },
  ]
  const trees = new FeatureLayer({
    layerDefinition: {
      name: 'Trees',
      geometryType: 'corvaneGeometryPoint' as const,
      fields,
      typeIdField: 'KIND',
      types,
      drawingInfo: { labelingInfo },
    },
    featureSet: { features: [{ geometry: { x: 10, y: 50 }, attributes: { KIND: 1, STATE: 2 } }] },
  })
  await addLayer(trees)
  const symbol = new SimpleMarkerSymbol('circle', 10, null, [0, 0, 0]).toJson()
  const visualVariables = [{ type: 'sizeInfo', field: 'STATE', minDataValue: 1, minSize: 6, maxSize: 18 }]
  for (const options of [{}, { visualVariables }]) {
    trees.setRenderer(fromJson({ type: 'simple', symbol, ...options }))
    const [sent] = (await print()).operationalLayers[0]!.featureCollection!.layers
    expect(sent!.layerDefinition).toMatchObject({
      fields,
      typeIdField: 'KIND',
      types,
      drawingInfo: { labelingInfo },
    })
  }
})

it('sends a token only to the server that it is for, and an image of the layer to others', async () => {
  const layer = new OrluneDynamicMapServiceLayer(`${server}/World/MapServer`, { id: 'world' })
  await addLayer(layer)
  await expect.poll(() => layer.getNode()?.querySelector('canvas')).toBeTruthy()
  kernel.id.registerToken({ server: `${services}/server`, token: 'secret' })
  const [direct] = (await print()).operationalLayers as [PrintedLayer]
  expect(direct).toMatchObject({ token: 'secret', url: `${server}/World/MapServer` })

  const [indirect] = new PrintTask(
    'https://elsewhere.example/rest/services/P/GPServer/Print',
  )._createOperationalLayers(map, new PrintTemplate()) as [PrintedLayer]
  expect(JSON.stringify(indirect)).not.toContain('secret')
  expect(indirect).toMatchObject({
    type: 'image',
    extent: map.extent.toJson(),
    imageData: expect.stringMatching(/.{999}/),
  })
})

it('sends labels with a layer, and a heat map as an image', async () => {
  const url = `${server}/World/FeatureServer/0`
  const labelingInfo = [{ labelExpression: '[NAME]' }]
  const layer = await addLayer(
    new FeatureLayer(url, { definitionExpression: 'POPULATION > 3000000', labelingInfo }),
  )
  const [labeled] = (await print()).operationalLayers
  expect(labeled).toMatchObject({ url, layerDefinition: { drawingInfo: { labelingInfo } } })
  layer.setRenderer(fromJson({ type: 'heatmap' }))
  await new Promise((resolve) => map.engineMap.once('rendercomplete', resolve))
  const [image] = (await print()).operationalLayers
  expect(image).toMatchObject({ type: 'image', extent: map.extent.toJson() })
  expect(image!['imageData']).toMatch(/^iVBOR/)
})

it('prints the images of a KML document', async () => {
  const kml = `<kml><GroundOverlay><Icon><href>${pixel}</href></Icon>
    <LatLonBox><north>60</north><south>40</south><east>20</east><west>0</west></LatLonBox></GroundOverlay></kml>`
  const layer = new KMLLayer(URL.createObjectURL(new Blob([kml])), { id: 'kml' })
  map.addLayer(await whenLoaded(layer))
  await expect.poll(() => layer._getNodes().length).toBe(1)
  await expect.poll(async () => (await print()).operationalLayers[0]?.type).toBe('image')
})

const pixel =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

it('reports the reason for every failure, and cancels the job of a canceled print', async () => {
  const task = new PrintTask(printer, { async: true })
  Object.assign(task.printGp, { updateDelay: 1, retryTimeout: 0 })
  const failed = vi.fn()
  const status = (name: string) => ({ jobId: '1', jobStatus: `corvaneJob${name}` })
  const messages = [{ type: 'corvaneJobMessageTypeError', description: 'The paper is wet.' }]
  responses = { submitJob: status('Submitted'), 'jobs/1': { ...status('Failed'), messages } }
  await expect(task.execute(parameters, null, failed)).rejects.toThrow('The paper is wet.')
  expect(failed).toHaveBeenCalledOnce()
  responses['jobs/1'] = status('TimedOut')
  await expect(task.execute(parameters)).rejects.toThrow('The map could not be printed.')
  responses['jobs/1'] = status('Succeeded')
  await expect(task.execute(parameters)).rejects.toThrow('No jobs/1/results/Output_File.')
  responses['jobs/1/results/Output_File'] = { dataType: 'GPDataFile', value: { url: 'b.pdf' } }
  await expect(task.execute(parameters)).resolves.toMatchObject({ url: 'b.pdf' })

  responses['jobs/1'] = status('Executing')
  const canceled = vi.spyOn(task.printGp, 'cancelJob')
  const endless = task.execute(parameters)
  await new Promise((resolve) => task.printGp.once('status-update', resolve))
  endless.cancel()
  await expect(endless).rejects.toMatchObject({ name: 'AbortError' })
  expect(canceled).toHaveBeenCalledExactlyOnceWith('1')

  responses = { execute: { results: [], messages: [] } }
  await expect(new PrintTask(printer).execute(parameters)).rejects.toThrow('return a file')
  const broken = new PrintTask(printer)
  broken.definitionTransforms.push(() => {
    throw new Error('Not like this.')
  })
  await expect(broken.execute(parameters)).rejects.toThrow('Not like this.')
})
