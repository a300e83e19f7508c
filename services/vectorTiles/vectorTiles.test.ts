import { VectorTile } from '@mapbox/vector-tile'
import { createCanvas } from '@napi-rs/canvas'
import { PbfReader } from 'pbf'
import { expect, inject, test } from 'vitest'
import { toDegrees } from '../database/town'
import { toWorld } from '../maps/basemap/geodata'
import loadVectorTiles, { type ImageView } from './drawing/loadVectorTiles'

const center = toDegrees(0, 0) as [number, number]
const root = inject('services')
const service = `${root}/server/rest/services/Streets/VectorTileServer`
// biome-ignore lint/suspicious/noExplicitAny: documents of several kinds
const jsonOf = async (url: string): Promise<any> => (await fetch(url)).json()
const bytesOf = async (url: string) => new Uint8Array(await (await fetch(url)).arrayBuffer())
const tileAt = async (path: string) =>
  new VectorTile(new PbfReader(await bytesOf(`${service}/tile/${path}.pbf`)))

function featuresOf(tile: VectorTile, name: string) {
  const layer = tile.layers[name]
  return Array.from({ length: layer?.length ?? 0 }, (_, index) => layer.feature(index).properties)
}

test('tiles contain the world at low levels and the town at high ones, with names in local scripts', async () => {
  const world = await tileAt('0/0/0')
  expect(Object.keys(world.layers)).toEqual(expect.arrayContaining(['land', 'coast', 'border', 'name']))
  expect(featuresOf(world, 'street')).toEqual([])
  // North Africa and the Middle East.
  expect(featuresOf(await tileAt('3/3/4'), 'name')).toContainEqual(
    expect.objectContaining({ kind: 'country', name: 'Egypt', local: 'مصر' }),
  )
  const [column, row] = toWorld(...center).map((part) => Math.floor(part * 2 ** 14))
  const town = await tileAt(`14/${row}/${column}`)
  expect(featuresOf(town, 'street')).toContainEqual({ name: 'O Street', kind: 'local' })
  expect(featuresOf(town, 'building').length).toBeGreaterThan(100)
  expect(featuresOf(town, 'name')).toContainEqual(expect.objectContaining({ kind: 'sight', icon: 'food' }))
  for (const path of ['17/0/0', '1/2/0', '1/0/x'])
    expect((await fetch(`${service}/tile/${path}.pbf`)).status, path).toBe(404)
})

test('the tiles, icons, and fonts that each style refers to exist', async () => {
  for (const name of ['root', 'ground', 'names', 'root-dark', 'ground-dark', 'names-dark']) {
    const styleUrl = `${service}/resources/styles/${name}.json`
    const style = await jsonOf(styleUrl)
    const description = await jsonOf(`${new URL(style.sources.streets.url, styleUrl)}?f=json`)
    expect(description, name).toMatchObject({ tiles: ['tile/{z}/{y}/{x}.pbf'], tileInfo: { rows: 512 } })
    const icons = await jsonOf(`${new URL(style.sprite, styleUrl)}@2x.json`)
    expect(icons.capital, name).toMatchObject({ pixelRatio: 2 })
    expect((await fetch(`${new URL(style.sprite, styleUrl)}@2x.png`)).headers.get('content-type')).toBe(
      'image/png',
    )
    for (const [{ url }] of Object.values<{ url: string }[]>(style['font-faces']))
      expect((await fetch(new URL(url, styleUrl))).headers.get('content-type'), url).toBe('font/woff2')
    const fonts = style.glyphs.replace('{fontstack}', 'Source Sans 3 Regular').replace('{range}', '0-255')
    expect((await bytesOf(`${new URL(fonts, styleUrl)}`)).length).toBeGreaterThan(10_000)
  }
})

test('a layer that starts at a zoom level is printed at that level, even if its scale is rounded', async () => {
  const layers = [{ id: 'near', type: 'background', minzoom: 15, paint: { 'background-color': '#f00' } }]
  const style = Buffer.from(JSON.stringify({ layers, sources: {} }))
  const redAt = async (zoom: number) => {
    const width = (100 * 78271.516964) / 2 ** zoom
    const view = { box: [0, 0, width, width], width: 100, height: 100, dpi: 96 } as ImageView
    const context = createCanvas(100, 100).getContext('2d')
    const { paint } = await loadVectorTiles('http://style.example/a.json', view, async () => style)
    paint(context)
    return context.getImageData(50, 50, 1, 1).data[0]
  }
  expect(await Promise.all([15 - 4e-13, 15, 14.9].map(redAt))).toEqual([255, 255, 0])
})

test('the stand-ins for outside services respond', async () => {
  const metadata = `${root}/REST/v1/Imagery/Metadata`
  const refused = await jsonOf(`${metadata}/road`)
  expect(refused).toMatchObject({ statusCode: 401, authenticationResultCode: 'InvalidCredentials' })
  const { imageUrl } = (await jsonOf(`${metadata}/road?key=a`)).resourceSets[0].resources[0]
  const tile = await fetch(imageUrl.replace('{subdomain}', 't0').replace('{quadkey}', '123'))
  expect(tile.url).toMatch(/\/tile\/3\/3\/5$/)
  const streets = await fetch(`${root}/orlune/rest/services/World_Street_Map/MapServer?f=json`)
  expect(await streets.json()).toMatchObject({ singleFusedMapCache: true })
})
