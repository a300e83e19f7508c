import SpatialReference from '../SpatialReference'
import type { LayerOptions } from './layer'
import TiledMapServiceLayer from './TiledMapServiceLayer'
import { webMercatorTiles, webMercatorWorld } from './webMercatorTiles'

export interface OpenStreetMapOptions extends LayerOptions {
  /** Base URLs. The tiles are at `<level>/<column>/<row>.png` below them. */
  tileServers?: string[]
  copyright?: string
}

/** Tiles from OpenStreetMap, or from a server with the same tile scheme. */
export default class OpenStreetMapLayer extends TiledMapServiceLayer {
  readonly declaredClass = 'corvane.layers.OpenStreetMapLayer'
  tileServers: string[]

  constructor(options: OpenStreetMapOptions = {}) {
    super(null, options)
    this.tileServers = options.tileServers ?? ['https://tile.openstreetmap.org']
    this.tileTemplate = getTileTemplate(this.tileServers[0]!)
    this.copyright = options.copyright ?? '© OpenStreetMap contributors'
    this.spatialReference = new SpatialReference(102100)
    this.initialExtent = webMercatorWorld()
    this.fullExtent = webMercatorWorld()
    this.tileInfo = webMercatorTiles()
    this.finishLoad()
  }

  getTileUrl(level: number, row: number, column: number): string {
    const template = getTileTemplate(this.tileServers[row % this.tileServers.length]!)
    return this.fillTemplate(template, level, row, column)
  }
}

function getTileTemplate(server: string): string {
  return `${server.replace(/\/$/, '')}/{level}/{col}/{row}.png`
}
