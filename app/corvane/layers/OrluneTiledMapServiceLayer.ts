import type Point from '../geometry/Point'
import type Graphic from '../graphic'
import { addressBelow, withoutQuery } from '../urlUtils'
import sublayerFeatures from './features/sublayerFeatures'
import type LayerInfo from './LayerInfo'
import type { LayerOptions } from './layer'
import { type MapService, type MapServiceJSON, noService, readOrTake, takeDescription } from './mapService'
import type { InfoTemplates } from './OrluneDynamicMapServiceLayer'
import TiledMapServiceLayer from './TiledMapServiceLayer'

export interface TiledServiceOptions extends LayerOptions {
  /** The service's description, when it is at hand; it isn't asked for then. */
  resourceInfo?: MapServiceJSON | string | null
  /** Addresses of the same service, which share the work. */
  tileServers?: string[]
  /** The only levels to show. */
  displayLevels?: number[]
}

/** A map service whose pictures are ready-made tiles. */
export default class OrluneTiledMapServiceLayer extends TiledMapServiceLayer implements MapService {
  readonly declaredClass: string = 'corvane.layers.OrluneTiledMapServiceLayer'
  declare url: string
  version = noService.version
  description = noService.description
  capabilities = noService.capabilities
  units = noService.units
  maxRecordCount = noService.maxRecordCount
  layerInfos: LayerInfo[] = []
  resourceInfo: MapServiceJSON | null = null
  tileServers: string[]
  /** Pop-ups by sublayer id. */
  infoTemplates: InfoTemplates | null = null

  constructor(url: string, options: TiledServiceOptions = {}) {
    super(url, options)
    this.tileServers = options.tileServers ?? []
    const { resourceInfo, displayLevels } = options
    void this.load(readOrTake(url, resourceInfo), (json) => {
      takeDescription(this, json)
      if (!this.tileInfo) throw new Error(`The service at ${withoutQuery(url)} has no tiles.`)
      if (displayLevels)
        this.tileInfo.lods = this.tileInfo.lods.filter(({ level }) => displayLevels.includes(level))
    })
  }

  setInfoTemplates(infoTemplates: InfoTemplates | null): void {
    this.infoTemplates = infoTemplates
  }

  override _featuresAt(place: Point): Promise<Graphic[]>[] | null {
    return sublayerFeatures(this, place)
  }

  getTileUrl(level: number, row: number, column: number): string {
    const server = this.tileServers[row % this.tileServers.length]
    const address = server ? this.url.replace(/^[^?]*/, server) : this.url
    return addressBelow(address, `tile/${level}/${row}/${column}`)
  }
}
