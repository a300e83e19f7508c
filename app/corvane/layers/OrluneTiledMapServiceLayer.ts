import Extent from '../geometry/Extent'
import type { ExtentJSON } from '../geometry/Geometry'
import Point from '../geometry/Point'
import { isInScale } from '../geometry/scaleUtils'
import type Graphic from '../graphic'
import { convertExtent } from '../map/reproject'
import type { LevelOfDetail } from '../map/Scales'
import { appendPath, withoutQuery } from '../urlUtils'
import querySublayers from './features/querySublayers'
import type LayerInfo from './LayerInfo'
import type { LayerOptions, PrintSource } from './layer'
import {
  applyDescription,
  loadDescription,
  type MapService,
  type MapServiceJSON,
  serviceDefaults,
} from './mapService'
import type { InfoTemplates } from './OrluneDynamicMapServiceLayer'
import TiledMapServiceLayer from './TiledMapServiceLayer'

export interface TiledServiceOptions extends LayerOptions {
  /** The service's description, if already known, to avoid requesting it. */
  resourceInfo?: MapServiceJSON | string | null
  /** URLs of the same service, to distribute the requests. */
  tileServers?: string[]
  /** If set, only these levels are shown. */
  displayLevels?: number[]
  exclusionAreas?: ExclusionArea[] | null
}

/** An area where the layer shows nothing, either at some levels or scales, or at all of them. */
export interface ExclusionArea {
  minZoom?: number
  maxZoom?: number
  minScale?: number
  maxScale?: number
  geometry?: ExtentJSON
}

/** A map service that provides ready-made tiles. */
export default class OrluneTiledMapServiceLayer extends TiledMapServiceLayer implements MapService {
  readonly declaredClass: string = 'corvane.layers.OrluneTiledMapServiceLayer'
  override readonly kind = 'mapService'
  declare url: string
  version = serviceDefaults.version
  description = serviceDefaults.description
  capabilities = serviceDefaults.capabilities
  units = serviceDefaults.units
  maxRecordCount = serviceDefaults.maxRecordCount
  layerInfos: LayerInfo[] = []
  resourceInfo: MapServiceJSON | null = null
  tileServers: string[]
  exclusionAreas: (ExclusionArea & { extent: Extent })[]
  /** Pop-ups by sublayer ID. */
  infoTemplates: InfoTemplates | null = null

  override get hasLegend(): boolean {
    return true
  }

  override _printSource(): PrintSource {
    return { url: this.url, description: { layerType: 'OrluneTiledMapServiceLayer' } }
  }

  constructor(url: string, options: TiledServiceOptions = {}) {
    super(url, options)
    this.tileServers = options.tileServers ?? []
    this.exclusionAreas = (options.exclusionAreas ?? []).flatMap((area) =>
      area.geometry ? [{ ...area, extent: new Extent(area.geometry) }] : [],
    )
    const { resourceInfo, displayLevels } = options
    void this.load(loadDescription(url, resourceInfo), (json) => {
      applyDescription(this, json)
      if (!this.tileInfo) throw new Error(`The service at ${withoutQuery(url)} has no tiles.`)
      if (displayLevels)
        this.tileInfo.lods = this.tileInfo.lods.filter(({ level }) => displayLevels.includes(level))
    })
  }

  setInfoTemplates(infoTemplates: InfoTemplates | null): void {
    this.infoTemplates = infoTemplates
  }

  override _featuresAt(point: Point): Promise<Graphic[]>[] | null {
    return querySublayers(this, point)
  }

  protected override isExcluded({ level, scale, resolution }: LevelOfDetail, row: number, column: number) {
    const { origin, cols, rows } = this.tileInfo!
    const [x, y] = [origin.x + (column + 0.5) * cols * resolution, origin.y - (row + 0.5) * rows * resolution]
    return this.exclusionAreas.some(
      ({ minZoom = 0, maxZoom = Number.POSITIVE_INFINITY, extent, ...range }) =>
        level >= minZoom &&
        level <= maxZoom &&
        isInScale(scale, range) &&
        convertExtent(extent, this.spatialReference!).contains(new Point(x, y, this.spatialReference)),
    )
  }

  getTileUrl(level: number, row: number, column: number): string {
    const server = this.tileServers[row % this.tileServers.length]
    const url = server ? this.url.replace(/^[^?]*/, server) : this.url
    return appendPath(url, `tile/${level}/${row}/${column}`)
  }
}
