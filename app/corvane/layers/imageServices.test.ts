import { afterEach, describe, expect, inject, it, vi } from 'vitest'
import PopupTemplate from '../controls/PopupTemplate'
import Extent from '../geometry/Extent'
import Point from '../geometry/Point'
import type CorvaneMap from '../map'
import takeSnapshot from '../map/takeSnapshot'
import { plainMap } from './drawing/plainMap.fixture'
import ImageServiceParameters from './ImageServiceParameters'
import type { ImageServiceJSON } from './imageService/description'
import MosaicRule from './MosaicRule'
import OrluneImageServiceLayer from './OrluneImageServiceLayer'
import OrluneImageServiceVectorLayer from './OrluneImageServiceVectorLayer'
import PixelBlock from './PixelBlock'
import Raster from './Raster'
import RasterFunction from './RasterFunction'
import RasterLayer from './RasterLayer'
import whenLoaded from './whenLoaded'

const services = inject('services')
const getServiceUrl = (name: string, prefix = '') =>
  `${services}${prefix}/server/rest/services/${name}/ImageServer`

const townCenter = new Extent(-10765000, 4984700, -10764600, 4985000, 102100)

let map: CorvaneMap | undefined
afterEach(() => {
  vi.restoreAllMocks()
  map?.destroy()
  map?.container.remove()
  map = undefined
})

function createDescription(overrides: object = {}): ImageServiceJSON {
  return { currentVersion: 10.5, extent: townCenter.toJson(), bandCount: 1, ...overrides }
}

/** Records requests. The returned function lists the parameters of those for one operation. */
function recordRequests() {
  const fetchSpy = vi.spyOn(window, 'fetch')
  return (operation: string) =>
    fetchSpy.mock.calls
      .map(([url]) => new URL(String(url)))
      .filter(({ pathname }) => pathname.endsWith(`/${operation}`))
      .map(({ searchParams }) => Object.fromEntries(searchParams))
}

describe('service description', () => {
  it.each([
    [{ currentVersion: undefined, fields: [] }, 10],
    [{ currentVersion: undefined }, 9.3],
    [{ currentVersion: 10.3 }, 10.3],
  ])('a description with %o means version %d', (overrides, version) => {
    const layer = new OrluneImageServiceLayer('/x/ImageServer', {
      resourceInfo: createDescription(overrides),
    })
    expect([layer.loaded, layer.version]).toEqual([true, version])
  })

  it('the first raster function is the default, unless it is "None"', () => {
    const ruleOf = (...names: string[]) =>
      new OrluneImageServiceLayer('/x/ImageServer', {
        resourceInfo: createDescription({ rasterFunctionInfos: names.map((name) => ({ name })) }),
      }).renderingRule?.functionName
    expect([ruleOf('Relief', 'None'), ruleOf('None', 'Relief'), ruleOf()]).toEqual([
      'Relief',
      undefined,
      undefined,
    ])
  })

  it('the default dimensions are known before the layer counts as loaded', async () => {
    const layer = new OrluneImageServiceLayer(getServiceUrl('Daylight'))
    await whenLoaded(layer)
    const [definition] = layer.mosaicRule!.toJson().multidimensionalDefinition!
    expect(definition).toMatchObject({
      dimensionName: 'StdTime',
      isSlice: true,
      values: [Date.UTC(2026, 0, 15)],
    })
    const getRequests = recordRequests()
    await Promise.all([layer.getMultidimensionalInfo(), layer.getDefaultMultidimensionalDefinition()])
    expect(getRequests('multiDimensionalInfo')).toEqual([])
  })

  it.each([
    ['getKeyProperties', 10, 'Layer does not have key properties'],
    ['getRasterAttributeTable', 10, 'Layer does not support raster attribute table'],
    ['getMultidimensionalInfo', 10.2, 'Layer does not support multidimensional info'],
  ] as const)('%s explains what version %d lacks', async (name, currentVersion, message) => {
    const resourceInfo = createDescription({
      currentVersion,
      hasMultidimensions: true,
      hasRasterAttributeTable: true,
    })
    const layer = new OrluneImageServiceLayer('/x/ImageServer', { resourceInfo })
    await expect(layer[name]()).rejects.toThrow(message)
  })
})

describe('image requests', () => {
  const getParameters = (layer: OrluneImageServiceLayer) =>
    new Promise<URLSearchParams>((resolve) =>
      layer.getImageUrl(townCenter, 40, 30, (url) => resolve(new URL(url!, location.href).searchParams)),
    )

  it('the request includes the rules, and a tolerance only for LERC', async () => {
    const imageServiceParameters = new ImageServiceParameters({
      format: 'lerc',
      bandIds: [1],
      compressionTolerance: 0,
    })
    const layer = new OrluneImageServiceLayer('/x/ImageServer?own=1', {
      imageServiceParameters,
      resourceInfo: createDescription(),
    })
    layer.setRenderingRule(new RasterFunction({ rasterFunction: 'Slope' }), true)
    expect(Object.fromEntries(await getParameters(layer))).toMatchObject({
      own: '1',
      f: 'image',
      size: '40,30',
      bandIds: '1',
      compressionTolerance: '0.01',
      renderingRule: '{"rasterFunction":"Slope"}',
    })
    layer.setImageFormat('jpgpng', true)
    expect((await getParameters(layer)).has('compressionTolerance')).toBe(false)
  })

  it('a refresh can bypass the browser cache, and an exported image can have its own size', async () => {
    map = plainMap(200, 150, { extent: townCenter })
    const layer = new OrluneImageServiceLayer(getServiceUrl('Heights'))
    const updateEnd = () => new Promise((resolve) => layer.once('update-end', resolve))
    const first = updateEnd()
    map.addLayer(layer)
    await first
    const getRequests = recordRequests()
    for (const allowCache of [false, true]) {
      const end = updateEnd()
      layer.refresh(allowCache)
      await end
    }
    expect(getRequests('exportImage').map((parameters) => '_ts' in parameters)).toEqual([true, false])
    const { width, href } = await layer.exportMapImage(new ImageServiceParameters({ width: 90, height: 60 }))
    expect([width, new URL(href).searchParams.get('size')]).toEqual([90, '90,60'])
  })

  it('a request with a time leaves out the time in the mosaic rule', () => {
    const layer = new OrluneImageServiceLayer('/x/ImageServer', { resourceInfo: createDescription() })
    const multidimensionalDefinition = ['StdTime', 'Depth'].map((dimensionName) => ({ dimensionName }))
    const mosaicRule = JSON.stringify(new MosaicRule({ multidimensionalDefinition }).toJson())
    const cleanRule = (parameters: object) =>
      JSON.parse(layer._cleanupRequestParams({ mosaicRule, id: 'x', ...parameters })['mosaicRule'] as string)
    expect(cleanRule({ time: '1,2' }).multidimensionalDefinition).toEqual([{ dimensionName: 'Depth' }])
    expect(cleanRule({}).multidimensionalDefinition).toHaveLength(2)
  })

  it('an image is requested in JSON form if its URL would be too long, and each start event has one end event', async () => {
    map = plainMap(200, 150, { extent: townCenter })
    const where = `NAME <> '${'x'.repeat(3000)}'`
    const layer = new OrluneImageServiceLayer(getServiceUrl('AerialPictures'), { mosaicRule: { where } })
    const events: string[] = []
    for (const name of ['update-start', 'update-end'] as const) layer.on(name, () => events.push(name))
    map.addLayer(layer)
    await expect.poll(() => events).toEqual(['update-start', 'update-end'])
    expect(layer.drawingError).toBeNull()
    layer.url = getServiceUrl('AerialPictures')
    layer.setMosaicRule(new MosaicRule({ where: 'no clause' }))
    await expect.poll(() => events.length).toBe(4)
    expect(layer.drawingError).toBeTruthy()
  })
})

describe('pixels', () => {
  const read = (name: string, parameters: object = {}, pixelType = 'U8', prefix = '') =>
    new Raster(getServiceUrl(name, prefix)).read({
      imageServiceParameters: { extent: townCenter, width: 40, height: 30, ...parameters },
      pixelType,
    })

  it('pixels are the same in every format', async () => {
    const lerc = (await read('AerialPictures', { format: 'whatever' })).pixelBlock!
    expect([lerc.pixelType, lerc.getPlaneCount(), lerc.mask]).toEqual(['U8', 4, null])
    for (const format of ['bsq', 'bip', 'png'])
      expect((await read('AerialPictures', { format })).pixelBlock!.pixels.slice(0, 3)).toEqual(
        lerc.pixels.slice(0, 3),
      )
    const jpeg = (await read('AerialPictures', { format: 'jpg' })).pixelBlock!
    const differences = jpeg.pixels[0]!.map((value, index) =>
      Math.abs(value - lerc.pixels[0]![index]!),
    ) as Uint8Array
    expect(differences.reduce((sum, value) => sum + value, 0) / differences.length).toBeLessThan(12)
    const [exact, rough] = await Promise.all([
      read('Heights', { format: 'bsq' }, 'F32'),
      read('Heights', { compressionTolerance: 0.1 }, 'F64'),
    ])
    const [exactHeights, roughHeights] = [exact, rough].map(({ pixelBlock }) => pixelBlock!.pixels[0]!)
    expect(rough.pixelBlock!.pixelType).toBe('F32')
    for (const [index, value] of exactHeights!.entries())
      expect(Math.abs(roughHeights![index]! - value)).toBeLessThan(0.101)
  })

  it('pixels without data are masked in every format', async () => {
    // Half of this extent is outside the town, where there are no images.
    const extent = new Extent(-10761754, 4984700, -10761354, 4985000, 102100)
    const counts = await Promise.all(
      ['lerc', 'bsq', 'png', 'jpg'].map(async (format) => {
        const { pixelBlock } = await read('AerialPictures', { extent, format })
        return pixelBlock!.mask!.filter(Boolean).length
      }),
    )
    expect(counts).toEqual(counts.map(() => 600))
  })

  it.each([
    ['error:400', 'bsq'],
    ['html', 'bip'],
    ['cut', 'bsq'],
    ['cut', 'lerc'],
    ['html', 'lerc'],
    ['status:503', 'lerc'],
  ])('a response of %s to a request for %s is an error', async (failure, format) => {
    await expect(read('Heights', { format }, 'F32', `/switch/${failure}`)).rejects.toThrow()
  })

  it('reading pixels requires a size and an extent', () => {
    const raster = new Raster('/x')
    expect(() => raster.read(undefined as never)).toThrow('Insufficient parameters')
    expect(() => raster.read({ imageServiceParameters: { width: 1.5, height: 2 } })).toThrow('Dimensions')
    expect(() => raster.read({ imageServiceParameters: { width: 1, height: 2 } })).toThrow('Incorrect extent')
  })
})

it('arrows of a vector layer point in the direction of the flow, and stay in place when the map moves', async () => {
  map = plainMap(300, 200, { extent: townCenter })
  const resourceInfo = createDescription({
    bandCount: 2,
    minValues: [0, 0],
    maxValues: [2, 0],
    pixelType: 'F32',
    serviceDataType: 'corvaneImageServiceDataTypeVector-UV',
  })
  const layer = new OrluneImageServiceVectorLayer('/x/ImageServer', { resourceInfo })
  // Everything flows east at maximum strength.
  vi.spyOn(layer.raster, 'read').mockImplementation((options) => {
    const { imageServiceParameters } = options!
    const [width, height] = String(imageServiceParameters['size']).split(',').map(Number) as [number, number]
    const pixels = [2, 0].map((value) => new Float32Array(width * height).fill(value))
    const statistics = [2, 0].map((value) => ({ minValue: value, maxValue: value }))
    const pixelBlock = new PixelBlock({ width, height, pixels, pixelType: 'F32', statistics })
    const data = { pixelBlock, extent: imageServiceParameters.extent! }
    return Object.assign(Promise.resolve(data), { cancel: () => undefined })
  })
  map.addLayer(layer)
  const findArrow = () => {
    const arrows = (layer.pixelData?.locations ?? []).map(([x, y]) => map!.toScreen(new Point(x, y, 102100)))
    return arrows.find(({ x, y }) => x > 100 && y > 80)
  }
  const isDrawn = (dx: number, dy: number) => {
    const { x, y } = findArrow()!
    const snapshot = takeSnapshot(map!, [layer.getNode()])
    return (
      snapshot.getContext('2d')!.getImageData(Math.round(x + dx), Math.round(y + dy), 1, 1).data[3]! > 200
    )
  }
  await expect.poll(() => findArrow() && isDrawn(0, 0)).toBe(true)
  expect([isDrawn(3, 7), isDrawn(3, -7), isDrawn(-4, 7), isDrawn(-4, -7)]).toEqual([true, true, false, false])
  const before = layer.pixelData!
  const directions = [before, layer.originalPixelData!].map(({ pixelBlock }) => pixelBlock!.pixels[1]![0])
  expect(directions).toEqual([90, 0])
  await map.setExtent(townCenter.offset(37, 0))
  await expect.poll(() => layer.pixelData !== before).toBe(true)
  const step = before.locations![1]![0] - before.locations![0]![0]
  const steps = (layer.pixelData!.locations![0]![0] - before.locations![0]![0]) / step
  expect(steps).toBeCloseTo(Math.round(steps), 3)
})

it("a raster layer colors the service's values, and a pixel filter can change them", async () => {
  map = plainMap(200, 150, { extent: townCenter })
  const layer = new RasterLayer(getServiceUrl('Heights'))
  map.addLayer(layer)
  await expect.poll(() => layer.pixelData).toBeTruthy()
  const { pixelBlock, extent } = layer.pixelData!
  const value = pixelBlock!.pixels[0]![pixelBlock!.width * 10 + 20]!
  const x = extent.xmin + (20.5 * extent.getWidth()) / pixelBlock!.width
  const y = extent.ymax - (10.5 * extent.getHeight()) / pixelBlock!.height
  const [found] = await layer.queryVisibleRasters({ geometry: new Point(x, y, 102100) })
  expect(Number(found!.attributes['Raster.ServicePixelValue'])).toBeCloseTo(value, 1)

  const readPixel = () => {
    const canvas = layer.getNode()?.querySelector('canvas')
    return canvas?.getContext('2d')?.getImageData(20, 10, 1, 1).data
  }
  const { min, max } = layer.bands[0]!
  await expect.poll(() => readPixel()?.[3]).toBe(255)
  expect(Math.abs(readPixel()![0]! - ((value - min!) / (max! - min!)) * 255)).toBeLessThan(2)
  layer.pixelFilter = ({ pixelBlock: block }) => {
    block!.pixels = [0, 1, 2].map((band) => new Uint8Array(block!.width * block!.height).fill(band * 100))
    block!.statistics = [0, 1, 2].map((band) => ({ minValue: band * 100, maxValue: band * 100 }))
  }
  layer.refresh()
  await expect.poll(() => [...(readPixel() ?? [])]).toEqual([0, 100, 200, 255])
  expect(layer.originalPixelData!.pixelBlock!.pixels).toHaveLength(1)

  const events: string[] = []
  for (const name of ['update-start', 'update-end', 'error'] as const) layer.on(name, () => events.push(name))
  layer.refresh()
  await map.setExtent(townCenter.offset(100, 0))
  await expect.poll(() => events.filter((name) => name === 'update-end').length).toBeGreaterThan(0)
  expect(events.filter((name) => name === 'error')).toEqual([])
})

it('the colors of 16-bit images depend on the range of the service, not on that of the view', async () => {
  map = plainMap(200, 150, { extent: townCenter })
  const layer = await whenLoaded(new RasterLayer(getServiceUrl('Heights')))
  layer.bands = [0, 1, 2].map(() => ({ min: 0, max: 1000 })) as typeof layer.bands
  const pixels = [50, 100, 200].map((value) => new Uint16Array(200 * 150).fill(value))
  const statistics = [50, 100, 200].map((value) => ({ minValue: value, maxValue: value }))
  const pixelBlock = new PixelBlock({ width: 200, height: 150, pixelType: 'U16', pixels, statistics })
  vi.spyOn(layer.raster, 'read').mockResolvedValue({ pixelBlock, extent: townCenter })
  map.addLayer(layer)
  const readPixel = () => {
    const canvas = layer.getNode()?.querySelector('canvas')
    return [...(canvas?.getContext('2d')?.getImageData(20, 10, 1, 1).data ?? [])]
  }
  await expect.poll(readPixel).toEqual([12, 25, 51, 255])
})

it('a raster layer lets the browser decode images, including transparent parts', async () => {
  const edge = new Extent(-10761754, 4984700, -10761354, 4985000, 102100)
  map = plainMap(200, 150, { extent: edge })
  const layer = new RasterLayer(getServiceUrl('AerialPictures'), { format: 'jpg' })
  map.addLayer(layer)
  await expect.poll(() => layer.pixelData).toBeTruthy()
  expect(layer.pixelData!.pixelBlock).toBeNull()
  const context = layer.getContext() as CanvasRenderingContext2D
  const { width, height } = context.canvas
  const { mask, pixels } = layer._getPixelBlock(context, width, height)
  await expect.poll(() => mask!.filter(Boolean).length / mask!.length).toBeCloseTo(0.5, 1)
  expect([pixels.length, pixels[0]![0]! > 0]).toEqual([3, true])
  layer.clear()
  expect(layer._getPixelBlock(context, width, height).mask!.some(Boolean)).toBe(false)
})

describe('rasters at a location', () => {
  const geometry = townCenter.getCenter()
  const respondWith = (json: object) =>
    vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json(json))
  const createLayer = (version: number, info: object = {}, overrides: object = {}) =>
    new OrluneImageServiceLayer('/x/ImageServer', {
      resourceInfo: createDescription({ currentVersion: version, objectIdField: 'OBJECTID', ...overrides }),
      infoTemplate: new PopupTemplate({ title: 'x', ...info }),
    })
  const items = (...values: string[]) => ({
    value: '12',
    properties: { Values: values },
    catalogItems: { features: values.map((_, index) => ({ attributes: { OBJECTID: index } })) },
  })

  it('rasters with values come first, and a location without data has none', async () => {
    respondWith(items('NoData', '12', 'NoData', '7'))
    const valuesOf = async (showNoDataRecords: boolean) =>
      (
        await createLayer(10.5, { layerOptions: { showNoDataRecords } }).queryVisibleRasters({ geometry })
      ).map(({ attributes }) => attributes['Raster.ItemPixelValue'])
    expect(await valuesOf(true)).toEqual([['12'], ['7'], ['NoData'], ['NoData']])
    expect(await valuesOf(false)).toEqual([['12'], ['7']])
    respondWith({ value: 'NoData' })
    expect([await valuesOf(true), await valuesOf(false)]).toEqual([[], []])
    respondWith({ value: '12' })
    expect(await valuesOf(true)).toEqual([['12']])
  })

  it("the request depends on the service's version and the pop-up's fields", async () => {
    const fetchSpy = respondWith({ value: '1' })
    const rasterFunctionInfos = [{ name: 'None' }, { name: 'Shaded Relief' }]
    const field = (fieldName: string) => ({ fieldInfos: [{ fieldName, visible: true }] })
    const getRequest = async (version: number, fieldName: string) => {
      const layer = createLayer(version, field(fieldName), { rasterFunctionInfos })
      layer.setRenderingRule(new RasterFunction({ rasterFunction: 'Slope' }), true)
      await layer.queryVisibleRasters({ geometry })
      return Object.fromEntries(new URL(String(fetchSpy.mock.lastCall![0]), location.href).searchParams)
    }
    const oldRequest = await getRequest(10.3, 'Raster.ServicePixelValue')
    expect(oldRequest).toMatchObject({
      returnCatalogItems: 'false',
      renderingRule: '{"rasterFunction":"Slope"}',
    })
    const newRequest = await getRequest(10.4, 'Raster.ServicePixelValue.Shaded_Relief')
    expect(newRequest).not.toHaveProperty('renderingRule')
    expect(newRequest).toMatchObject({
      returnCatalogItems: 'true',
      renderingRules: '[{"rasterFunction":"Shaded Relief"},{"rasterFunction":"Slope"}]',
    })
  })

  it("rasters have class names, and footprints in the map's coordinate system", async () => {
    const landCover = new OrluneImageServiceLayer(getServiceUrl('LandCover'), {
      infoTemplate: new PopupTemplate({}),
    })
    const aerialImages = new OrluneImageServiceLayer(getServiceUrl('AerialPictures'), {
      infoTemplate: new PopupTemplate({}),
    })
    await Promise.all([whenLoaded(landCover), whenLoaded(aerialImages)])
    const [found] = await landCover.queryVisibleRasters(
      { geometry },
      { rasterAttributeTableFieldPrefix: 'Raster.' },
    )
    expect(found!.attributes['Raster.ClassName']).toMatch(/^[A-Z]/)

    map = plainMap(200, 150, {}, 4326)
    map.addLayer(aerialImages)
    const point = new Point(-96.7, 40.812, 4326)
    const [first] = await aerialImages.queryVisibleRasters({ geometry: point })
    expect(first!.geometry!.spatialReference.wkid).toBe(4326)
    expect(first!.geometry!.getExtent()!.contains(point)).toBe(true)

    const error = vi.spyOn(console, 'error').mockImplementation(() => {})
    const { fetch } = window
    vi.spyOn(window, 'fetch').mockImplementation(async (url, init) =>
      String(url).includes('/query') ? new Response('', { status: 500 }) : fetch(url, init),
    )
    expect(await aerialImages.queryVisibleRasters({ geometry: point })).toEqual([])
    expect(error).toHaveBeenCalledOnce()
  })

  it('raster fields depend on what the service provides', () => {
    const names = (version: number, overrides: object = {}) =>
      createLayer(version, {}, overrides)
        .getCustomRasterFields()
        .map(({ name, type }) => `${name} ${type.replace('corvaneFieldType', '')}`)
    expect(names(10.2)).toEqual(['Raster.ServicePixelValue String'])
    const overrides = {
      capabilities: 'Image,Catalog',
      rasterFunctionInfos: [{ name: 'None' }, { name: 'Shaded Relief' }],
    }
    expect(names(10.5, overrides)).toEqual([
      'Raster.ServicePixelValue Double',
      'Raster.ServicePixelValue.Raw Double',
      'Raster.ItemPixelValue Double',
      'Raster.ServicePixelValue.Shaded_Relief Double',
    ])
  })
})
