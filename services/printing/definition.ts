import type { LayerEntry } from '../catalog/types'
import type { ReferenceJson } from '../geometry/references'
import type { DrawingInfo } from '../maps/drawing/types'
import type { FeatureJson } from '../maps/prepareFeatures'
import ServiceFault from '../ServiceFault'

/** A map to print, in the format of web maps and print requests. Only the extent is required. */
export interface Definition {
  mapOptions: {
    extent: { xmin: number; ymin: number; xmax: number; ymax: number; spatialReference?: ReferenceJson }
    spatialReference?: ReferenceJson
    /** The scale on the screen. In web Mercator, it's true at the equator. */
    scale?: number
    showAttribution?: boolean
    time?: [from: number | null, to: number | null]
    reader?: UserJson
  }
  baseMap?: { baseMapLayers?: LayerJson[] }
  /** From bottom to top. */
  operationalLayers?: LayerJson[]
  exportOptions?: { outputSize?: [width: number, height: number]; dpi?: number }
  layoutOptions?: LayoutOptions
}

/** The user's language and time zone, and what only the page knows about the map. */
export interface UserJson {
  language?: string
  timeZone?: string
  /** Translations of the texts on the sheet. */
  texts?: Partial<Record<string, unknown>>
  /** Names of layers that the page couldn't send. */
  missing?: string[]
}

export interface LayoutOptions {
  titleText?: string
  authorText?: string
  copyrightText?: string
  customTextElements?: Record<string, string>[]
  scaleBarOptions?: { metricUnit?: string; nonMetricUnit?: string }
  /** Without `operationalLayers`, the legend shows all layers. With an empty list, it shows none. */
  legendOptions?: { operationalLayers?: { id: string; subLayerIds?: (number | string)[] }[] }
}

export interface SublayerJson {
  id: number
  layerDefinition?: {
    source?: object
    definitionExpression?: string
    drawingInfo?: DrawingInfo & { showLabels?: boolean }
    layerTimeOptions?: object
  }
}

export interface CollectionJson {
  layerDefinition?: Pick<LayerEntry, 'fields' | 'typeIdField' | 'types'> & {
    name?: string
    geometryType?: string
    drawingInfo?: DrawingInfo
    minScale?: number
    maxScale?: number
  }
  featureSet?: { features?: FeatureJson[]; spatialReference?: ReferenceJson }
}

export interface LayerJson extends Omit<SublayerJson, 'id'> {
  id?: string
  title?: string
  opacity?: number
  visibility?: boolean
  minScale?: number
  maxScale?: number
  copyright?: string
  /** What the classes show, such as "Population", for the legend. */
  subject?: string
  /** Whether the user drew it on the map. Labels don't cover it. */
  isSketch?: boolean
  /** The part of the map where the layer is visible. A missing side means no limit there. */
  clip?: Partial<Record<'xmin' | 'ymin' | 'xmax' | 'ymax', number>>
  url?: string
  token?: string
  layerType?: string
  type?: string
  /** False for a layer that ignores the map's time. */
  timeAnimation?: boolean
  /** IDs, or names for a WMS. */
  visibleLayers?: (number | string)[]
  layers?: SublayerJson[]
  featureCollection?: { layers?: CollectionJson[] }
  /** The area whose features the page sent. There may be more elsewhere. */
  covered?: Definition['mapOptions']['extent']
  /** Whether the page itself lacked some features. */
  isIncomplete?: boolean
  /** The service that has all data, described like a layer. */
  service?: LayerJson
  version?: string
  /** A WMS's coordinate system, the WMS's number for it, and whether its coordinates start with north. */
  reference?: { wkid: number; name?: number; isNorthFirst?: boolean }
  /** The WMS's own legend images, from the top layer to the bottom one. */
  legends?: { name: string; title?: string; url: string }[]
  format?: string
  bandIds?: number[]
  mosaicRule?: object
  renderingRule?: object
  templateUrl?: string
  /** The URL of a style document for vector tiles. */
  styleUrl?: string
  tileInfo?: TileInfo
  /** An image that the page sent, as Base64 text. */
  imageData?: string
  extent?: Definition['mapOptions']['extent']
}

export interface TileInfo {
  rows: number
  cols: number
  origin: { x: number; y: number }
  spatialReference?: ReferenceJson
  /** `levelValue` is the service's own name for the level. */
  lods: { level: number; resolution: number; levelValue?: string }[]
}

const maxLayers = 200

export function readDefinition(text: string): Definition {
  let definition: Definition
  try {
    definition = JSON.parse(text)
  } catch (error) {
    throw invalidMap("isn't valid JSON", (error as Error).message)
  }
  const { extent, scale } = definition?.mapOptions ?? {}
  const sides = [extent?.xmin, extent?.ymin, extent?.xmax, extent?.ymax]
  if (!sides.every(Number.isFinite)) throw invalidMap('has no extent in its "mapOptions"')
  if (scale && !(scale >= 1 && scale <= 1e10)) throw invalidMap(`can't have the scale 1:${scale}`)
  const layers = layersOf(definition)
  if (!layers.every((layer) => layer && typeof layer === 'object')) throw invalidMap('has an invalid layer')
  if (layers.length > maxLayers) throw invalidMap(`has more than ${maxLayers} layers`)
  const size = definition.exportOptions?.outputSize
  if (size && !(Array.isArray(size) && size.length === 2 && size.every((side) => side >= 1)))
    throw invalidMap('needs two numbers as the "outputSize" in its "exportOptions"')
  return { ...definition, layoutOptions: readLayoutOptions(definition.layoutOptions ?? {}) }
}

/** Any part may be missing or null. */
function readLayoutOptions(options: LayoutOptions): LayoutOptions {
  const textOf = (text: unknown) => (text == null ? '' : String(text))
  const recordsIn = <T>(list: T[] | undefined) =>
    Array.isArray(list) ? list.filter((part) => part && typeof part === 'object') : undefined
  return {
    titleText: textOf(options.titleText),
    authorText: textOf(options.authorText),
    copyrightText: textOf(options.copyrightText),
    customTextElements: recordsIn(options.customTextElements),
    scaleBarOptions: options.scaleBarOptions ?? {},
    legendOptions: { operationalLayers: recordsIn(options.legendOptions?.operationalLayers) },
  }
}

/** From bottom to top. */
export function layersOf({ baseMap, operationalLayers }: Definition): LayerJson[] {
  const layers = [baseMap?.baseMapLayers ?? [], operationalLayers ?? []].flat()
  return layers.filter((layer) => layer?.visibility !== false)
}

function invalidMap(problem: string, ...details: string[]): ServiceFault {
  return new ServiceFault(400, `The map in "Web_Map_as_JSON" ${problem}.`, details)
}
