import WMTSCapabilities from 'ol/format/WMTSCapabilities'
import WMTS, { optionsFromCapabilities } from 'ol/source/WMTS'
import type WMTSTileGrid from 'ol/tilegrid/WMTS'
import Extent from '../geometry/Extent'
import { project } from '../geometry/webMercatorUtils'
import request from '../request'
import SpatialReference from '../SpatialReference'
import type { LayerOptions } from './layer'
import TiledMapServiceLayer from './TiledMapServiceLayer'
import TileInfo from './TileInfo'
import { decodeXml } from './xml'

export interface WMTSOptions extends LayerOptions {
  /** Which of the service's layers is shown, and how it is cut; the first that fits without it. */
  wmtsInfo?: { layerIdentifier?: string; tileMatrixSet?: string } | null
  copyright?: string
}

interface Capabilities {
  Contents?: { Layer?: { Identifier: string; Title?: string; WGS84BoundingBox?: number[] }[] }
}

/** Metres of a pixel at the scale of 1 to 1. */
const metresOfPixel = 0.0254 / 96

/** One layer of a WMTS service. */
export default class WMTSLayer extends TiledMapServiceLayer {
  readonly declaredClass = 'corvane.layers.WMTSLayer'
  declare url: string
  #addressOf: (coordinate: [number, number, number]) => string | undefined = () => undefined

  constructor(url: string, options: WMTSOptions = {}) {
    super(url, options)
    this.copyright = options.copyright ?? ''
    void this.load(readCapabilities(url), (capabilities) => this.#take(capabilities, options.wmtsInfo))
  }

  #take(capabilities: Capabilities, given: WMTSOptions['wmtsInfo']): void {
    const layers = capabilities.Contents?.Layer ?? []
    const layer = given?.layerIdentifier
      ? layers.find(({ Identifier }) => Identifier === given.layerIdentifier)
      : layers[0]
    const options =
      layer &&
      optionsFromCapabilities(capabilities, {
        layer: layer.Identifier,
        ...(given?.tileMatrixSet ? { matrixSet: given.tileMatrixSet } : { projection: 'EPSG:3857' }),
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
    const metres = projection.getMetersPerUnit() ?? 1
    this.tileInfo = new TileInfo({
      ...{ cols: width, rows: height ?? width, origin: { x, y }, spatialReference: reference },
      lods: resolutions.map((resolution, level) => ({
        level,
        resolution,
        scale: (resolution * metres) / metresOfPixel,
      })),
    })
    this.initialExtent = this.fullExtent = extentOf(layer.WGS84BoundingBox, this.spatialReference)
    const addressOf = source.getTileUrlFunction()
    this.#addressOf = (coordinate) => addressOf(coordinate, 1, projection)
  }

  getTileUrl(level: number, row: number, column: number): string {
    return this.#addressOf([level, column, row]) ?? ''
  }
}

/** Web Mercator ends before the poles. */
function extentOf(box: number[] | undefined, reference: SpatialReference): Extent | null {
  const [west, south, east, north] = (box ?? []) as [number, number, number, number]
  if (north === undefined) return null
  const degrees = new Extent(west, Math.max(south, -85.05), east, Math.min(north, 85.05), { wkid: 4326 })
  return project(degrees, reference)
}

async function readCapabilities(url: string): Promise<Capabilities> {
  const address = new URL(url, document.baseURI)
  const isDocument = /\.xml$/i.test(address.pathname) || address.protocol === 'blob:'
  const content = isDocument ? {} : { SERVICE: 'WMTS', REQUEST: 'GetCapabilities' }
  const bytes = await request<ArrayBuffer>({
    url: address.href.split('?')[0]!,
    content: { ...Object.fromEntries(address.searchParams), ...content },
    handleAs: 'arraybuffer',
  })
  return new WMTSCapabilities().read(decodeXml(bytes)) as Capabilities
}
