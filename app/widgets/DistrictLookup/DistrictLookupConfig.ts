import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { WebMapDetails } from 'kesto/places/layerDetails'

export default interface DistrictLookupConfig extends Record<string, unknown> {
  /** The layer with the districts. */
  precinctLayerInfo?: DistrictLayerInfo
  /** The layer with the points that belong to the districts. */
  pollingPlaceLayerInfo?: DistrictLayerInfo & { relationShipId: number }
  /** The URL of a route layer. */
  routeService?: string
  /** The URL of a service that provides the travel modes, or of its task. */
  travelModeService?: string
  directionLengthUnit?: { value: 'MILES' | 'KILOMETERS'; label: string }
  symbols?: Partial<Record<SymbolKey, SymbolJSON>>
  /** Any truthy value limits searches with the world geocoder to the current extent. */
  searchExtent?: unknown
}

export type SymbolKey = 'precinctSymbol' | 'graphicLocationSymbol' | 'routeSymbol'

export interface DistrictLayerInfo extends WebMapDetails {
  /** The layer's ID in the map's layer model. */
  id?: string
  url?: string
  /** The URL of the service, with a slash at the end. */
  baseURL?: string
  layerId?: number | string
  geometryType?: string
}
