import type { ExtentJSON } from '../geometry/Geometry'
import type { MapServiceJSON } from '../layers/mapService'
import type { ImageServiceJSON } from '../layers/OrluneImageServiceLayer'
import type { ExclusionArea } from '../layers/OrluneTiledMapServiceLayer'
import type { TileInfoJSON } from '../layers/TileInfo'

/** A basemap layer as stored in a web map. Map and image services have no `type`. */
export interface BasemapLayerJSON {
  url?: string
  type?: string
  /** Whether the layer is above all others. */
  isReference?: boolean
  opacity?: number
  visibility?: boolean
  visibleLayers?: number[]
  displayLevels?: number[]
  exclusionAreas?: ExclusionArea[]
  bandIds?: number[]
  templateUrl?: string
  copyright?: string
  subDomains?: string[]
  fullExtent?: ExtentJSON
  initialExtent?: ExtentJSON
  tileInfo?: TileInfoJSON
  tileServers?: string[]
  styleUrl?: string
}

const members = [
  'url',
  'type',
  'opacity',
  'visibleLayers',
  'displayLevels',
  'exclusionAreas',
  'bandIds',
  'templateUrl',
  'copyright',
  'subDomains',
  'fullExtent',
  'initialExtent',
  'tileInfo',
  'tileServers',
  'styleUrl',
] as const satisfies (keyof BasemapLayerJSON)[]

export default class BasemapLayer implements BasemapLayerJSON {
  readonly declaredClass = 'corvane.controls.BasemapLayer'
  declare url?: string
  declare type?: string
  declare opacity?: number
  declare visibility?: boolean
  declare visibleLayers?: number[]
  declare displayLevels?: number[]
  declare exclusionAreas?: ExclusionArea[]
  declare bandIds?: number[]
  declare templateUrl?: string
  declare copyright?: string
  declare subDomains?: string[]
  declare fullExtent?: ExtentJSON
  declare initialExtent?: ExtentJSON
  declare tileInfo?: TileInfoJSON
  declare tileServers?: string[]
  declare styleUrl?: string
  isReference: boolean
  /** The service's own description, once it was requested. */
  serviceInfoResponse?: Partial<MapServiceJSON & ImageServiceJSON> & { pixelSizeX?: number }

  constructor(json: BasemapLayerJSON) {
    for (const name of members) if (json[name] !== undefined) Object.assign(this, { [name]: json[name] })
    this.isReference = json.isReference === true
    if (!json.url && !json.type)
      console.error(`${this.declaredClass}: unable to find the 'url' or 'type' property in parameters`)
  }
}
