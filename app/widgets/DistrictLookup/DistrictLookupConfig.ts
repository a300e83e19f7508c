import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { WebMapDetails } from 'kesto/places/layerDetails'

/** What the widget's configuration holds. */
export default interface DistrictLookupConfig extends Record<string, unknown> {
  /** The districts. */
  precinctLayerInfo?: DistrictLayerInfo
  /** Places that belong to them. */
  pollingPlaceLayerInfo?: DistrictLayerInfo & { relationShipId: number }
  /** The address of a route layer. */
  routeService?: string
  /** What knows the travel modes: a service, or its task. */
  travelModeService?: string
  directionLengthUnit?: { value: 'MILES' | 'KILOMETERS'; label: string }
  symbols?: Partial<Record<SymbolKey, SymbolJSON>>
  /** Any true value has the world's geocoder search in the current extent. */
  searchExtent?: unknown
}

export type SymbolKey = 'precinctSymbol' | 'graphicLocationSymbol' | 'routeSymbol'

export interface DistrictLayerInfo extends WebMapDetails {
  /** In the map's layer model. */
  id?: string
  url?: string
  /** The address of the service, with a slash at its end. */
  baseURL?: string
  layerId?: number | string
  geometryType?: string
}
