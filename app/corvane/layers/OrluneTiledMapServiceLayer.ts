import type Point from '../geometry/Point'
import type Graphic from '../graphic'
import sublayerFeatures from './features/sublayerFeatures'
import type LayerInfo from './LayerInfo'
import type { LayerOptions } from './layer'
import {
  type MapService,
  type MapServiceJSON,
  noService,
  readMapService,
  splitAddress,
  takeDescription,
} from './mapService'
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
      if (!this.tileInfo) throw new Error(`The service at ${url} has no tiles.`)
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
    const { path, parameters } = splitAddress(this.url)
    const servers = this.tileServers
    const server = servers.length ? splitAddress(servers[row % servers.length]!).path : path
    const query = new URLSearchParams(parameters).toString()
    return `${server}/tile/${level}/${row}/${column}${query && `?${query}`}`
  }
}

/** A description at hand is taken at once, so that the layer has loaded when its constructor returns. */
export function readOrTake(
  url: string,
  resourceInfo: MapServiceJSON | string | null | undefined,
): MapServiceJSON | Promise<MapServiceJSON> {
  if (!resourceInfo) return readMapService(url)
  return typeof resourceInfo === 'string' ? (JSON.parse(resourceInfo) as MapServiceJSON) : resourceInfo
}
