import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { WebMapDetails } from 'kesto/places/layerDetails'

/** What the widget's configuration holds. */
export default interface NearMeConfig extends Record<string, unknown> {
  /** Only those with a pop-up are searched. */
  searchLayers?: NearMeSearchLayer[]
  /** Whole numbers. */
  defaultBufferDistance?: number
  maxBufferDistance?: number
  bufferDistanceUnit?: NearMeUnit
  directionLengthUnit?: NearMeUnit
  /** The address of a route layer. */
  routeService?: string
  /** What knows the travel modes: a service, or its task. */
  travelModeService?: string
  symbols?: Partial<Record<SymbolKey, SymbolJSON>>
  /** Of the features that are listed; without it, the theme's. */
  fontColor?: string
  /** Any true value has the world's geocoder search in the current extent. */
  searchExtent?: unknown
}

export type SymbolKey = 'graphicLocationSymbol' | 'routeSymbol'

export interface NearMeSearchLayer extends WebMapDetails {
  /** In the map's layer model. */
  id?: string
  url: string
  /** The address of the service, with a slash at its end. */
  baseURL?: string
  layerId?: number | string
  geometryType?: string
}

/** A unit under the names by which services and controls know it. */
export interface NearMeUnit {
  value: 'miles' | 'kilometers' | 'meters' | 'feet'
  bufferUnit: 'UNIT_STATUTE_MILE' | 'UNIT_KILOMETER' | 'UNIT_METER' | 'UNIT_FOOT'
  routeUnit: 'MILES' | 'KILOMETERS' | 'METERS' | 'FEET'
  distanceUnit: string
  label: string
  acronym: string
}
