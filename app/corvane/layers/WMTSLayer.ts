import WMTSCapabilities from 'ol/format/WMTSCapabilities'
import WMTS, { type Options, optionsFromCapabilities } from 'ol/source/WMTS'
import type WMTSTileGrid from 'ol/tilegrid/WMTS'
import Extent from '../geometry/Extent'
import { load, project } from '../geometry/projection'
import engineProjection from '../map/engineProjection'
import request from '../request'
import SpatialReference from '../SpatialReference'
import type { LayerOptions } from './layer'
import TiledMapServiceLayer from './TiledMapServiceLayer'
import TileInfo from './TileInfo'
import { decodeXml } from './xml'

export interface WMTSOptions extends LayerOptions {
  /** The layer and tile scheme to show. By default, the service's first layer, in web Mercator if possible. */
  wmtsInfo?: { layerIdentifier?: string; tileMatrixSet?: string } | null
  copyright?: string
}

interface Capabilities {
  Contents?: {
    TileMatrixSet?: { SupportedCRS?: string }[]
    Layer?: { Identifier: string; Title?: string; WGS84BoundingBox?: number[] }[]
  }
}

/** Meters per pixel at a scale of 1:1. */
const metersPerPixel = 0.0254 / 96

/** One layer of a WMTS service. */
export default class WMTSLayer extends TiledMapServiceLayer {
  readonly declaredClass = 'corvane.layers.WMTSLayer'
  declare url: string
  #getUrl: (coordinate: [number, number, number]) => string | undefined = () => undefined

  constructor(url: string, options: WMTSOptions = {}) {
    super(url, options)
    this.copyright = options.copyright ?? ''
    void this.load(readCapabilities(url), (capabilities) =>
      this.#applyCapabilities(capabilities, options.wmtsInfo),
    )
  }

  #applyCapabilities(capabilities: Capabilities, info: WMTSOptions['wmtsInfo']): void {
    const layers = capabilities.Contents?.Layer ?? []
    const layer = info?.layerIdentifier
      ? layers.find(({ Identifier }) => Identifier === info.layerIdentifier)
      : layers[0]
    const options =
      layer &&
      optionsFromCapabilities(capabilities, {
        layer: layer.Identifier,
        ...(info?.tileMatrixSet ? { matrixSet: info.tileMatrixSet } : { projection: 'EPSG:3857' }),
      })
    if (!options) throw new Error(`There is no such layer at ${this.url}.`)
    const source = new WMTS(options)
    const projection = source.getProjection()!
    const code = Number(/(\d+)$/.exec(projection.getCode())?.[1])
    const reference = { wkid: code === 3857 || code === 900913 ? 102100 : code || 4326 }
    this.name ||= layer.Title || layer.Identifier
    this.spatialReference = new SpatialReference(reference)

    const grid = options.tileGrid as WMTSTileGrid
    const resolutions = grid.getResolutions()
    const [width, height] = [grid.getTileSize(0)].flat() as [number, number?]
    const [x, y] = grid.getOrigin(0) as [number, number]
    const metersPerUnit = projection.getMetersPerUnit() ?? 1
    this.tileInfo = new TileInfo({
      cols: width,
      rows: height ?? width,
      origin: { x, y },
      spatialReference: reference,
      lods: resolutions.map((resolution, level) => ({
        level,
        resolution,
        scale: (resolution * metersPerUnit) / metersPerPixel,
        levelValue: grid.getMatrixId(level),
      })),
    })
    this.initialExtent = this.fullExtent = extentOf(layer.WGS84BoundingBox, this.spatialReference)
    const getSourceUrl = source.getTileUrlFunction()
    this.#getUrl = (coordinate) => getSourceUrl(coordinate, 1, projection)
    this.tileTemplate = templateOf(options)
  }

  getTileUrl(level: number, row: number, column: number): string {
    return this.#getUrl([level, column, row]) ?? ''
  }
}

/** The URL template of the service's first server, with placeholders for level, row, and column. */
function templateOf({ urls, tileGrid, ...options }: Options): string {
  const templateGrid = Object.assign(Object.create(tileGrid), { getMatrixId: () => '{level}' })
  const source = new WMTS({ ...options, urls: urls!.slice(0, 1), tileGrid: templateGrid })
  const coordinate = [0, '{col}', '{row}'] as unknown as number[]
  return source
    .getTileUrlFunction()(coordinate, 1, source.getProjection()!)!
    .replace(/%7B(\w+)%7D/g, '{$1}')
}

/** Web Mercator doesn't reach the poles, so the extent is cut off before them. */
function extentOf(box: number[] | undefined, reference: SpatialReference): Extent | null {
  const [west, south, east, north] = (box ?? []) as [number, number, number, number]
  if (north === undefined) return null
  const degrees = new Extent(west, Math.max(south, -85.05), east, Math.min(north, 85.05), { wkid: 4326 })
  return project(degrees, reference)
}

async function readCapabilities(url: string): Promise<Capabilities> {
  const parsedUrl = new URL(url, document.baseURI)
  const isDocument = /\.xml$/i.test(parsedUrl.pathname) || parsedUrl.protocol === 'blob:'
  const content = isDocument ? {} : { SERVICE: 'WMTS', REQUEST: 'GetCapabilities' }
  const bytes = await request<ArrayBuffer>({
    url: parsedUrl.href.split('?')[0]!,
    content: { ...Object.fromEntries(parsedUrl.searchParams), ...content },
    handleAs: 'arraybuffer',
  })
  const capabilities = new WMTSCapabilities().read(decodeXml(bytes)) as Capabilities
  await loadSpatialReferences(capabilities)
  return capabilities
}

/** Loads the tile schemes' coordinate systems: the drawing engine rejects unknown ones, such as national systems. */
async function loadSpatialReferences({ Contents }: Capabilities): Promise<void> {
  const ids = (Contents?.TileMatrixSet ?? []).map(
    ({ SupportedCRS = '' }) => /EPSG:.*?(\d+)$/.exec(SupportedCRS)?.[1],
  )
  for (const id of new Set(ids)) {
    const reference = new SpatialReference(Number(id))
    // An unknown coordinate system doesn't affect the others.
    if (id) await load(reference).then(() => engineProjection(reference), console.warn)
  }
}
