import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { WebMapDetails } from 'kesto/places/layerDetails'

export default interface NearMeConfig extends Record<string, unknown> {
  /** Only layers with a pop-up are searched. */
  searchLayers?: NearMeSearchLayer[]
  /** Whole numbers. */
  defaultBufferDistance?: number
  maxBufferDistance?: number
  bufferDistanceUnit?: NearMeUnit
  directionLengthUnit?: NearMeUnit
  /** The URL of a route layer. */
  routeService?: string
  /** The URL of the service or task that provides the travel modes. */
  travelModeService?: string
  symbols?: Partial<Record<SymbolKey, SymbolJSON>>
  /** The text color of listed features. If missing, the theme's color applies. */
  fontColor?: string
  /** With any truthy value, the world geocoder searches only in the current extent. */
  searchExtent?: unknown
}

export type SymbolKey = 'graphicLocationSymbol' | 'routeSymbol'

export interface NearMeSearchLayer extends WebMapDetails {
  /** The ID in the map's layer model. */
  id?: string
  url: string
  /** The service's URL, with a slash at the end. */
  baseURL?: string
  layerId?: number | string
  geometryType?: string
}

/** A unit, with the names that services and controls use for it. */
export interface NearMeUnit {
  value: 'miles' | 'kilometers' | 'meters' | 'feet'
  bufferUnit: 'UNIT_STATUTE_MILE' | 'UNIT_KILOMETER' | 'UNIT_METER' | 'UNIT_FOOT'
  routeUnit: 'MILES' | 'KILOMETERS' | 'METERS' | 'FEET'
  distanceUnit: string
  label: string
  acronym: string
}
