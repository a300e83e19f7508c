import { fromGeojsonVt } from '@maplibre/vt-pbf'
import GeoJSONVT from 'geojson-vt'
import { type NameTags, namesIn } from './names'
import { finestLevel } from './tileInfo'
import { townLayers } from './town'
import { landLayers } from './world'

/** One layer of the tiles. It appears from `minLevel` on. */
export interface TileLayer {
  name: string
  minLevel: number
  features: GeoJSON.Feature[]
}

const extent = 4096
/**
 * Indexes keep every tile that they cut, in order to cut smaller ones from it. They are replaced after this many tiles.
 */
const maxCachedTiles = 2000

let tileLayers: (Omit<TileLayer, 'features'> & { index: GeoJSONVT })[] | undefined
let cutCount = 0

/** A tile of the basemap in the vector tile format. */
export default function tile(level: number, row: number, column: number): Uint8Array {
  if (!tileLayers || ++cutCount > maxCachedTiles) {
    tileLayers = [...landLayers(), ...townLayers()].map(({ features, ...tileLayer }) => ({
      ...tileLayer,
      index: createIndex(features),
    }))
    cutCount = 0
  }
  const layers: Parameters<typeof fromGeojsonVt>[0] = {}
  for (const { name, minLevel, index } of tileLayers) {
    const layerTile = level >= minLevel && index.getTile(level, column, row)
    if (layerTile && layerTile.features.length > 0) layers[name] = layerTile
  }
  const names = namesIn(level, row, column)
  if (names.length) layers.name = { features: names.map(createPoint) }
  return fromGeojsonVt(layers, { version: 2, extent })

  function createPoint({ position: [x, y], tags }: { position: [number, number]; tags: NameTags }) {
    const tilesPerSide = 2 ** level
    const toUnits = (position: number, start: number) =>
      Math.round((position * tilesPerSide - start) * extent)
    const geometry: [number, number][] = [[toUnits(x, column), toUnits(y, row)]]
    return { type: 1 as const, geometry, tags }
  }
}

function createIndex(features: TileLayer['features']) {
  const options = { maxZoom: finestLevel, indexMaxZoom: 4, tolerance: 4, extent, buffer: 96 }
  return new GeoJSONVT({ type: 'FeatureCollection', features }, options)
}
