import { fromGeojsonVt } from '@maplibre/vt-pbf'
import GeoJSONVT from 'geojson-vt'
import { type NameTags, namesIn } from './names'
import { finestLevel } from './tileInfo'
import { townParts } from './town'
import { landParts } from './world'

/** One layer of the tiles, which appears from the level `from`. */
export interface Part {
  name: string
  from: number
  features: GeoJSON.Feature[]
}

const extent = 4096
/**
 * Indexes keep every tile that they cut, in order to cut smaller ones from it. They are replaced after this many tiles.
 */
const mostKept = 2000

let parts: (Omit<Part, 'features'> & { index: GeoJSONVT })[] | undefined
let cut = 0

/** A tile of the basemap in the vector tile format. */
export default function tile(level: number, row: number, column: number): Uint8Array {
  if (!parts || ++cut > mostKept) {
    parts = [...landParts(), ...townParts()].map(({ features, ...part }) => ({
      ...part,
      index: indexOf(features),
    }))
    cut = 0
  }
  const layers: Parameters<typeof fromGeojsonVt>[0] = {}
  for (const { name, from, index } of parts) {
    const found = level >= from && index.getTile(level, column, row)
    if (found && found.features.length > 0) layers[name] = found
  }
  const names = namesIn(level, row, column)
  if (names.length) layers.name = { features: names.map(pointAt) }
  return fromGeojsonVt(layers, { version: 2, extent })

  function pointAt({ place: [x, y], tags }: { place: [number, number]; tags: NameTags }) {
    const count = 2 ** level
    const at = (whole: number, start: number) => Math.round((whole * count - start) * extent)
    const geometry: [number, number][] = [[at(x, column), at(y, row)]]
    return { type: 1 as const, geometry, tags }
  }
}

function indexOf(features: Part['features']) {
  const options = { maxZoom: finestLevel, indexMaxZoom: 4, tolerance: 4, extent, buffer: 96 }
  return new GeoJSONVT({ type: 'FeatureCollection', features }, options)
}
