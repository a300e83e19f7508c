import Extent from '../geometry/Extent'
import type { ExtentJSON } from '../geometry/Geometry'
import SpatialReference from '../SpatialReference'
import type { LayerOptions } from './layer'
import TiledMapServiceLayer from './TiledMapServiceLayer'
import TileInfo, { type TileInfoJSON } from './TileInfo'

export interface WebTiledOptions extends LayerOptions {
  initialExtent?: ExtentJSON
  fullExtent?: ExtentJSON
  tileInfo?: TileInfoJSON | TileInfo
  copyright?: string
  /** Additional servers, listed before those in the template. */
  tileServers?: string[]
  /** Values for `{subDomain}`, each of which is a separate server. */
  subDomains?: string[]
}

const world = {
  xmin: -20037508.342787,
  ymin: -20037508.34278,
  xmax: 20037508.34278,
  ymax: 20037508.342787,
  spatialReference: { wkid: 102100 },
}

/** Tiles with URLs that follow a template such as "https://{subDomain}.tiles.net/{level}/{col}/{row}.png". */
export default class WebTiledLayer extends TiledMapServiceLayer {
  readonly declaredClass = 'corvane.layers.WebTiledLayer'
  urlTemplate: string
  declare subDomains?: string[]
  tileServers: string[]
  #path: string

  constructor(urlTemplate: string, options: WebTiledOptions = {}) {
    super(urlTemplate, options)
    this.urlTemplate = urlTemplate
    this.initialExtent = new Extent(options.initialExtent ?? world)
    this.fullExtent = new Extent(options.fullExtent ?? world)
    this.copyright = options.copyright ?? ''
    this.tileInfo = new TileInfo(options.tileInfo ?? createWebMercatorScheme())
    this.spatialReference = new SpatialReference(this.tileInfo.spatialReference.toJson())

    const { scheme, authority, path } = parseTemplate(urlTemplate)
    this.#path = path.replace(/\$?\{(level|row|col)\}/gi, (placeholder) =>
      placeholder.replace('$', '').toLowerCase(),
    )
    const servers = [...(options.tileServers ?? [])]
    const { subDomains } = options
    if (!authority.includes('{subDomain}')) servers.push(`${scheme}//${authority}/`)
    if (subDomains?.length && authority.includes('.')) {
      this.subDomains = subDomains
      if (authority.includes('{subDomain}'))
        for (const name of subDomains)
          servers.push(`${scheme}//${authority.replace(/\$?\{subDomain\}/gi, () => name)}/`)
    }
    this.tileServers = servers.map((server) => server.replace(/\/?$/, '/'))
    this.tileTemplate = (this.tileServers[0] ?? '') + this.#path
    this.finishLoad()
  }

  getTileUrl(level: number, row: number, column: number): string {
    const server = this.tileServers[row % this.tileServers.length] ?? ''
    return this.fillTemplate(server + this.#path, level, row, column)
  }
}

/** A URL that starts with "//" uses the page's scheme, and one without a server refers to the page's own. */
function parseTemplate(template: string): { scheme: string; authority: string; path: string } {
  const [, scheme = location.protocol, authority, path = ''] =
    /^([a-z][a-z\d+.-]*:)?\/\/([^/]+)\/?(.*)$/i.exec(template) ?? []
  if (authority) return { scheme, authority, path }
  return { scheme: location.protocol, authority: location.host, path: template.replace(/^\//, '') }
}

function createWebMercatorScheme(): TileInfoJSON {
  return {
    origin: { x: -20037508.342787, y: 20037508.342787 },
    spatialReference: { wkid: 102100 },
    lods: Array.from({ length: 24 }, (_, level) => ({
      level,
      resolution: 156543.033928 / 2 ** level,
      scale: 591657527.591555 / 2 ** level,
    })),
  }
}
