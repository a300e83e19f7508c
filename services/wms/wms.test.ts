import { createCanvas, loadImage } from '@napi-rs/canvas'
import { expect, inject, test } from 'vitest'

const wms = `${inject('services')}/server/services/UnitedStates/MapServer/WMSServer`

function get(parameters: Record<string, string | number>) {
  const texts = Object.entries(parameters).map(([name, value]): [string, string] => [name, String(value)])
  return fetch(`${wms}?${new URLSearchParams(texts)}`)
}

async function pixelsOf(parameters: Record<string, string | number>) {
  const response = await get(parameters)
  expect(response.headers.get('content-type')).toBe('image/png')
  const image = await loadImage(Buffer.from(await response.arrayBuffer()))
  const canvas = createCanvas(image.width, image.height)
  canvas.getContext('2d').drawImage(image, 0, 0)
  return Buffer.from(canvas.getContext('2d').getImageData(0, 0, image.width, image.height).data)
}

test('the capabilities list the layers in both versions', async () => {
  const newer = await (await get({ service: 'WMS', request: 'GetCapabilities' })).text()
  expect(newer).toMatch(/^<\?xml[^>]*>\s*<WMS_Capabilities version="1.3.0"/)
  expect(newer).toContain('<Title>Counties</Title>')
  expect(newer).toContain('<CRS>EPSG:3857</CRS>')
  const older = await (await get({ SERVICE: 'WMS', REQUEST: 'GetCapabilities', VERSION: '1.1.1' })).text()
  expect(older).toContain('<WMT_MS_Capabilities version="1.1.1">')
  expect(older).toContain('<SRS>EPSG:4326</SRS>')
})

test('version 1.3.0 has latitude first', async () => {
  const parameters = {
    request: 'GetMap',
    layers: '1',
    styles: '',
    width: 200,
    height: 100,
    format: 'image/png',
    transparent: 'TRUE',
  }
  const older = await pixelsOf({ ...parameters, version: '1.1.1', srs: 'EPSG:4326', bbox: '-110,35,-100,40' })
  const newer = await pixelsOf({ ...parameters, version: '1.3.0', crs: 'EPSG:4326', bbox: '35,-110,40,-100' })
  const crs84 = await pixelsOf({ ...parameters, version: '1.3.0', crs: 'CRS:84', bbox: '-110,35,-100,40' })
  expect(older.some((byte) => byte > 0)).toBe(true)
  expect(newer.equals(older)).toBe(true)
  expect(crs84.equals(older)).toBe(true)
})

test('GetFeatureInfo returns the features at a pixel, and GetLegendGraphic an image', async () => {
  const response = await get({
    version: '1.3.0',
    request: 'GetFeatureInfo',
    crs: 'EPSG:4326',
    bbox: '35,-110,45,-100',
    width: 100,
    height: 100,
    layers: '0,1',
    query_layers: '0',
    i: 50,
    j: 50,
    info_format: 'application/json',
  })
  const { features } = (await response.json()) as { features: { properties: object }[] }
  expect(features).toMatchObject([{ properties: { NAME: 'Colorado' } }])
  await pixelsOf({ version: '1.3.0', request: 'GetLegendGraphic', layer: '1', format: 'image/png' })
})

test('features are returned as GeoJSON, longitude first', async () => {
  const wfs = wms.replace('WMS', 'WFS')
  const getFeatures = (type: string) =>
    fetch(`${wfs}?service=WFS&request=GetFeature&typename=${type}&srsname=EPSG:4326`)
  const { features } = (await (await getFeatures('UnitedStates:States')).json()) as {
    features: { properties: { NAME: string }; geometry: object }[]
  }
  const colorado = features.find(({ properties }) => properties.NAME === 'Colorado')
  expect(JSON.stringify(colorado?.geometry)).toMatch(/\[-10\d\.\d+,(3|4)\d\./)
  expect(await (await getFeatures('UnitedStates:Nothing')).text()).toContain('<ServiceException')
})

test('errors are returned as service exceptions', async () => {
  const parameters = {
    version: '1.3.0',
    request: 'GetMap',
    crs: 'EPSG:3857',
    bbox: '0,0,1,1',
    width: 9,
    height: 9,
  }
  expect(await (await get({ ...parameters, layers: '99' })).text()).toContain('code="LayerNotDefined"')
  expect(await (await get({ ...parameters, layers: '1', crs: 'EPSG:1' })).text()).toContain(
    'code="InvalidCRS"',
  )
  expect(await (await get({ ...parameters, layers: '1', width: 0 })).text()).toContain('<ServiceException')
})
