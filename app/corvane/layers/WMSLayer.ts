import type Extent from '../geometry/Extent'
import { standardWkid } from '../geometry/systems'
import type CorvaneMap from '../map'
import request from '../request'
import SpatialReference from '../SpatialReference'
import DynamicMapServiceLayer from './DynamicMapServiceLayer'
import type { LayerOptions } from './layer'
import WMSLayerInfo from './WMSLayerInfo'
import isNorthFirst from './wms/axes'
import { parseCapabilities, type WMSDescription } from './wms/capabilities'

type Given = Partial<Omit<WMSDescription, 'layerInfos'>> & {
  layerInfos: (WMSLayerInfo | ConstructorParameters<typeof WMSLayerInfo>[0])[]
}

export interface WMSOptions extends LayerOptions {
  /** What the service's capabilities say, when it is at hand; they aren't asked for then. */
  resourceInfo?: Given | null
  /** Names of the layers to draw; all of them without it. */
  visibleLayers?: string[]
  version?: string
  /** "png", "jpg" or a full media type. */
  format?: string
  transparent?: boolean
  copyright?: string
}

/** Layers of a WMS service, drawn as one picture. */
export default class WMSLayer extends DynamicMapServiceLayer {
  readonly declaredClass = 'corvane.layers.WMSLayer'
  declare url: string
  description = ''
  version = '1.3.0'
  /** The service's layers, the top one first. */
  layerInfos: WMSLayerInfo[] = []
  /** Their names, of those that are drawn. */
  visibleLayers: string[]
  spatialReferences: number[] = []
  getMapURL: string
  getFeatureInfoURL = ''
  imageFormat: string
  imageTransparency: boolean
  maxWidth = 4096
  maxHeight = 4096

  constructor(url: string, options: WMSOptions = {}) {
    super(url, options)
    this.visibleLayers = options.visibleLayers ?? []
    this.getMapURL = url
    this.imageFormat = mediaType(options.format ?? 'png')
    this.imageTransparency = options.transparent ?? true
    this.copyright = options.copyright ?? ''
    const { resourceInfo, version, visibleLayers } = options
    void this.load<Given>(resourceInfo ?? readCapabilities(url, version), (given) => {
      this.version = version ?? given.version ?? this.version
      this.title ??= given.title ?? ''
      this.description = given.description ?? ''
      this.copyright ||= given.copyright ?? ''
      this.getMapURL = given.getMapURL || url
      this.getFeatureInfoURL = given.getFeatureInfoURL ?? ''
      this.maxWidth = given.maxWidth ?? this.maxWidth
      this.maxHeight = given.maxHeight ?? this.maxHeight
      this.layerInfos = given.layerInfos.map((info) =>
        info instanceof WMSLayerInfo ? info : new WMSLayerInfo(info),
      )
      this.spatialReferences = given.spatialReferences?.length
        ? given.spatialReferences
        : [...new Set(this.layerInfos.flatMap((info) => info.spatialReferences))]
      this.fullExtent = this.initialExtent = given.extent ?? null
      this.spatialReference = new SpatialReference(
        this.#draws(3857) || !this.spatialReferences.length ? 102100 : this.spatialReferences[0]!,
      )
      if (!visibleLayers && !this.visibleLayers.length)
        this.visibleLayers = this.layerInfos.map(({ name }) => name)
    })
  }

  /** Draws the layers of these names alone. */
  setVisibleLayers(names: string[]): void {
    this.visibleLayers = names
    this.refresh()
  }

  getImageUrl(
    extent: Extent,
    width: number,
    height: number,
    callback: (address: string | null) => void,
  ): void {
    // The services draw the first name at the bottom.
    const names = this.layerInfos.map(({ name }) => name).filter((name) => this.visibleLayers.includes(name))
    if (!names.length) {
      callback(null)
      return
    }
    const wkid = this.#nameOf(extent.spatialReference)
    const isNew = this.version >= '1.3'
    const { xmin, ymin, xmax, ymax } = extent
    const address = new URL(this.getMapURL, document.baseURI)
    const parameters = {
      SERVICE: 'WMS',
      VERSION: this.version,
      REQUEST: 'GetMap',
      LAYERS: names.reverse().join(),
      STYLES: '',
      FORMAT: this.imageFormat,
      TRANSPARENT: this.imageTransparency ? 'TRUE' : 'FALSE',
      WIDTH: String(Math.min(width, this.maxWidth)),
      HEIGHT: String(Math.min(height, this.maxHeight)),
      [isNew ? 'CRS' : 'SRS']: `EPSG:${wkid}`,
      BBOX: (isNew && isNorthFirst(wkid) ? [ymin, xmin, ymax, xmax] : [xmin, ymin, xmax, ymax]).join(),
    }
    for (const [name, value] of Object.entries(parameters)) {
      // Names may be written in any case, and one may stand in the address already.
      for (const other of [...address.searchParams.keys()])
        if (other.toUpperCase() === name) address.searchParams.delete(other)
      address.searchParams.set(name, value)
    }
    callback(address.href)
  }

  /** The map's own system where the service knows it; else one that it does, in web Mercator or degrees. */
  protected override pictureReference(map: CorvaneMap): SpatialReference {
    const own = standardWkid(map.spatialReference)
    if (!this.spatialReferences.length || (own && this.#draws(own))) return map.spatialReference
    return new SpatialReference([4326, 3857].find((wkid) => this.#draws(wkid)) ?? this.spatialReferences[0]!)
  }

  #draws(wkid: number): boolean {
    return this.spatialReferences.some((other) => standardWkid({ wkid: other }) === wkid)
  }

  /** The id by which the service calls a system: some know web Mercator by an older one only. */
  #nameOf(reference: SpatialReference): number {
    const wkid = standardWkid(reference) ?? 3857
    const { spatialReferences } = this
    return spatialReferences.includes(wkid)
      ? wkid
      : (spatialReferences.find((other) => standardWkid({ wkid: other }) === wkid) ?? wkid)
  }
}

async function readCapabilities(url: string, version?: string): Promise<WMSDescription> {
  const content = { SERVICE: 'WMS', REQUEST: 'GetCapabilities', VERSION: version }
  return parseCapabilities(await request<string>({ url, content, handleAs: 'text' }))
}

function mediaType(format: string): string {
  if (format.includes('/')) return format
  return `image/${{ jpg: 'jpeg', png8: 'png', png24: 'png', png32: 'png' }[format] ?? format}`
}
