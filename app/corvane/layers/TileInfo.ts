import type { PointJSON } from '../geometry/Geometry'
import Point from '../geometry/Point'
import type { LevelOfDetail } from '../map/Scales'
import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'

export interface TileInfoJSON {
  rows?: number
  cols?: number
  dpi?: number
  format?: string
  compressionQuality?: number
  origin: PointJSON
  spatialReference?: SpatialReferenceJSON
  lods: LevelOfDetail[]
}

/** The tile scheme of a service. */
export default class TileInfo {
  readonly declaredClass = 'corvane.layers.TileInfo'
  /** The height and width of a tile in pixels. */
  rows: number
  cols: number
  dpi: number
  format: string
  compressionQuality: number
  /** The top-left corner of the first tile. */
  origin: Point
  spatialReference: SpatialReference
  lods: LevelOfDetail[]

  constructor(json: TileInfoJSON | TileInfo) {
    this.rows = json.rows ?? 256
    this.cols = json.cols ?? 256
    this.dpi = json.dpi ?? 96
    this.format = json.format ?? ''
    this.compressionQuality = json.compressionQuality ?? 0
    this.spatialReference = SpatialReference.from(
      json.spatialReference ?? json.origin.spatialReference ?? 102100,
    )
    this.origin = new Point(json.origin.x!, json.origin.y!, this.spatialReference)
    this.lods = json.lods.map(({ level, resolution, scale, levelValue }) => ({
      level,
      resolution,
      scale,
      ...(levelValue && { levelValue: String(levelValue) }),
    }))
  }

  toJson(): TileInfoJSON {
    const { rows, cols, dpi, format, compressionQuality, origin, spatialReference, lods } = this
    return {
      rows,
      cols,
      dpi,
      format,
      compressionQuality,
      lods: lods.map((lod) => ({ ...lod })),
      origin: { x: origin.x, y: origin.y },
      spatialReference: spatialReference.toJson(),
    }
  }
}
