import { afterEach, expect, inject, it } from 'vitest'
import CorvaneMap from '../map'
import type Layer from './layer'
import RasterLayer from './RasterLayer'
import WebTiledLayer from './WebTiledLayer'
import WMTSLayer from './WMTSLayer'
import whenLoaded from './whenLoaded'

const server = `${inject('services')}/server/rest/services`
let map: CorvaneMap | undefined
afterEach(() => {
  map?.destroy()
  map?.container.remove()
  map = undefined
})

it('tiles are distributed over the servers in the template and the options', () => {
  const subDomains = ['a', 'b', 'c']
  const lods = [{ level: 5, levelValue: '05', resolution: 4891.97, scale: 18489297.7 }]
  const tileInfo = { origin: { x: 0, y: 0 }, lods }
  for (const [template, options, servers, tile] of [
    [
      'https://{subDomain}.tiles.net/{LEVEL}/{Col}/${row}.png',
      { subDomains },
      ['https://a.tiles.net/', 'https://b.tiles.net/', 'https://c.tiles.net/'],
      'https://b.tiles.net/5/7/4.png',
    ],
    [
      'https://tiles.net/x/{level}/{row}',
      { subDomains, tileServers: ['https://first.net/y'] },
      ['https://first.net/y/', 'https://tiles.net/'],
      'https://first.net/y/x/5/4',
    ],
    ['http://tiles/{level}?r={row}', { subDomains, tileInfo }, ['http://tiles/'], 'http://tiles/05?r=4'],
  ] as const) {
    const layer = new WebTiledLayer(template, options as object)
    expect([layer.loaded, layer.tileServers]).toEqual([true, servers])
    expect(layer.getTileUrl(5, 4, 7)).toBe(tile)
  }
})

it('web tiles, WMTS tiles, and raster values can be drawn on the same map', async () => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 600px; height: 400px'
  document.body.append(container)
  const capabilities = new Blob([
    createCapabilities(`${server}/Light/MapServer/tile/{TileMatrix}/{TileRow}/{TileCol}`),
  ])
  const layers: Layer[] = [
    new WebTiledLayer(`${server}/Light/MapServer/tile/{level}/{row}/{col}`),
    new WMTSLayer(URL.createObjectURL(capabilities)),
    new RasterLayer(`${server}/Population/ImageServer`),
  ]
  const updates = layers.map((layer) => new Promise((resolve) => layer.once('update-end', resolve)))
  map = new CorvaneMap(container, { center: [5, 50], zoom: 4 })
  map.addLayers(layers)
  expect(await Promise.all(updates)).toEqual(layers.map(() => ({ error: undefined })))
  const [, , raster] = layers
  const canvas = () => raster!.getNode()?.querySelector('canvas')
  const centerAlpha = () => canvas()?.getContext('2d')?.getImageData(300, 200, 1, 1).data[3]
  await expect.poll(centerAlpha).toBeGreaterThan(0)
  expect(layers[1]!.tileInfo!.lods[4]!.scale / layers[0]!.tileInfo!.lods[4]!.scale).toBeCloseTo(1, 3)
  const broken = new WMTSLayer(`${server}/Light/MapServer?f=json`)
  await expect(whenLoaded(broken)).rejects.toThrow()
})

it('only a tile that failed is requested again', async () => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 600px; height: 400px'
  document.body.append(container)
  const layer = new WebTiledLayer(`${server}/Light/MapServer/tile/{level}/{row}/{col}`)
  const getTileUrl = layer.getTileUrl.bind(layer)
  const requested: string[] = []
  layer.getTileUrl = (...tile) => (requested.push(`${tile}`) === 1 ? 'data:,' : getTileUrl(...tile))
  map = new CorvaneMap(container, { center: [5, 50], zoom: 4 })
  map.addLayer(layer)
  await new Promise((resolve) => layer.once('update-end', resolve))
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => requested.lastIndexOf(requested[0]!)).toBeGreaterThan(0)
  expect(new Set(requested).size).toBe(requested.length - 1)
})

it('tiles in a national coordinate system are positioned correctly in either axis order', async () => {
  for (const [wkid, corner] of [
    [25832, '-46133.17 6301219.54'],
    [2180, '6301219.54 -46133.17'],
  ] as const) {
    const capabilities = createCapabilities(`${server}/{TileMatrix}/{TileRow}/{TileCol}`)
      .replace('EPSG::3857', `EPSG::${wkid}`)
      .replaceAll('-20037508.3427892 20037508.3427892', corner)
    const layer = await whenLoaded(new WMTSLayer(URL.createObjectURL(new Blob([capabilities]))))
    expect(layer.spatialReference!.wkid).toBe(wkid)
    expect(layer.tileInfo!.origin).toMatchObject({ x: -46133.17, y: 6301219.54 })
  }
})

function createCapabilities(template: string): string {
  const matrices = Array.from(
    { length: 12 },
    (_, level) => `<TileMatrix><ows:Identifier>${level}</ows:Identifier>
      <ScaleDenominator>${559082264.0287178 / 2 ** level}</ScaleDenominator>
      <TopLeftCorner>-20037508.3427892 20037508.3427892</TopLeftCorner>
      <TileWidth>256</TileWidth><TileHeight>256</TileHeight>
      <MatrixWidth>${2 ** level}</MatrixWidth><MatrixHeight>${2 ** level}</MatrixHeight></TileMatrix>`,
  )
  return `<?xml version="1.0"?>
<Capabilities xmlns="http://www.opengis.net/wmts/1.0" xmlns:ows="http://www.opengis.net/ows/1.1" version="1.0.0">
  <Contents>
    <Layer>
      <ows:Title>Light</ows:Title><ows:Identifier>light</ows:Identifier>
      <ows:WGS84BoundingBox><ows:LowerCorner>-180 -90</ows:LowerCorner><ows:UpperCorner>180 90</ows:UpperCorner></ows:WGS84BoundingBox>
      <Style isDefault="true"><ows:Identifier>default</ows:Identifier></Style>
      <Format>image/png</Format>
      <TileMatrixSetLink><TileMatrixSet>world</TileMatrixSet></TileMatrixSetLink>
      <ResourceURL format="image/png" resourceType="tile" template="${template}"/>
    </Layer>
    <TileMatrixSet><ows:Identifier>world</ows:Identifier>
      <ows:SupportedCRS>urn:ogc:def:crs:EPSG::3857</ows:SupportedCRS>${matrices.join('')}</TileMatrixSet>
  </Contents>
</Capabilities>`
}
