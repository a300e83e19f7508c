import type { LayerEntry } from '../catalog/types'
import type { ReferenceJson } from '../geometry/references'
import type { DrawingInfo } from '../maps/drawing/types'
import type { FeatureJson } from '../maps/placeFeatures'
import ServiceFault from '../ServiceFault'

/** A map to print, as web maps and print requests write it: everything but the extent may be missing. */
export interface Definition {
  mapOptions: {
    extent: { xmin: number; ymin: number; xmax: number; ymax: number; spatialReference?: ReferenceJson }
    spatialReference?: ReferenceJson
    /** In the map's own measure, as on the screen: that of web Mercator is true at the equator. */
    scale?: number
    showAttribution?: boolean
    time?: [from: number | null, to: number | null]
    reader?: ReaderJson
  }
  baseMap?: { baseMapLayers?: LayerJson[] }
  /** The bottom one first. */
  operationalLayers?: LayerJson[]
  exportOptions?: { outputSize?: [width: number, height: number]; dpi?: number }
  layoutOptions?: LayoutOptions
}

/** For whom a map is printed, and what only the page knows of it. */
export interface ReaderJson {
  language?: string
  timeZone?: string
  /** The sheet's own words. */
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
  /** None lists all layers, an empty list none. */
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
  /** What its classes are about, for the legend. */
  subject?: string
  /** Whether somebody has drawn it over the map, so that no texts stand on it. */
  isSketch?: boolean
  /** The part of the map where it shows; without a side it has no end there. */
  clip?: Partial<Record<'xmin' | 'ymin' | 'xmax' | 'ymax', number>>
  url?: string
  token?: string
  layerType?: string
  type?: string
  /** False for one that doesn't follow the map's time. */
  timeAnimation?: boolean
  /** Ids, or names of a WMS. */
  visibleLayers?: (number | string)[]
  layers?: SublayerJson[]
  featureCollection?: { layers?: CollectionJson[] }
  /** Where the features lie that were sent; elsewhere there may be more. */
  covered?: Definition['mapOptions']['extent']
  /** Whether the page itself lacked some of it. */
  isIncomplete?: boolean
  /** The service that has all of what was sent, in the members that a layer has here. */
  service?: LayerJson
  version?: string
  /** In which system a WMS draws, by which number it calls that, and whether its places begin with the north. */
  reference?: { wkid: number; name?: number; isNorthFirst?: boolean }
  /** Pictures that a WMS has of its own symbols, the topmost layer's first. */
  legends?: { name: string; title?: string; url: string }[]
  format?: string
  bandIds?: number[]
  mosaicRule?: object
  renderingRule?: object
  templateUrl?: string
  /** The style document of vector tiles. */
  styleUrl?: string
  tileInfo?: TileInfo
  /** Of a picture that travels with the request. */
  imageData?: string
  extent?: Definition['mapOptions']['extent']
}

export interface TileInfo {
  rows: number
  cols: number
  origin: { x: number; y: number }
  spatialReference?: ReferenceJson
  /** Some services have names for their levels. */
  lods: { level: number; resolution: number; levelValue?: string }[]
}

const mostLayers = 200

export function readDefinition(text: string): Definition {
  let read: Definition
  try {
    read = JSON.parse(text)
  } catch (error) {
    throw wrong("isn't valid JSON", (error as Error).message)
  }
  const { extent, scale } = read?.mapOptions ?? {}
  const sides = [extent?.xmin, extent?.ymin, extent?.xmax, extent?.ymax]
  if (!sides.every(Number.isFinite)) throw wrong('has no extent in its "mapOptions"')
  if (scale && !(scale >= 1 && scale <= 1e10)) throw wrong(`can't have the scale 1:${scale}`)
  const layers = layersOf(read)
  if (!layers.every((layer) => layer && typeof layer === 'object')) throw wrong('has an invalid layer')
  if (layers.length > mostLayers) throw wrong(`has more than ${mostLayers} layers`)
  const size = read.exportOptions?.outputSize
  if (size && !(Array.isArray(size) && size.length === 2 && size.every((side) => side >= 1)))
    throw wrong('needs two numbers as the "outputSize" in its "exportOptions"')
  return { ...read, layoutOptions: readLayoutOptions(read.layoutOptions ?? {}) }
}

/** Callers may leave out any part, or send nothing in its place. */
function readLayoutOptions(given: LayoutOptions): LayoutOptions {
  const textOf = (text: unknown) => (text == null ? '' : String(text))
  const recordsIn = <T>(list: T[] | undefined) =>
    Array.isArray(list) ? list.filter((part) => part && typeof part === 'object') : undefined
  return {
    titleText: textOf(given.titleText),
    authorText: textOf(given.authorText),
    copyrightText: textOf(given.copyrightText),
    customTextElements: recordsIn(given.customTextElements),
    scaleBarOptions: given.scaleBarOptions ?? {},
    legendOptions: { operationalLayers: recordsIn(given.legendOptions?.operationalLayers) },
  }
}

/** The bottom one first. */
export function layersOf({ baseMap, operationalLayers }: Definition): LayerJson[] {
  const layers = [baseMap?.baseMapLayers ?? [], operationalLayers ?? []].flat()
  return layers.filter((layer) => layer?.visibility !== false)
}

function wrong(what: string, ...details: string[]): ServiceFault {
  return new ServiceFault(400, `The map in "Web_Map_as_JSON" ${what}.`, details)
}
