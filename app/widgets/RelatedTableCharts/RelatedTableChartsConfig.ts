import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { FieldJSON } from 'corvane/tasks/FeatureSet'
import type { WebMapDetails } from 'kesto/places/layerDetails'

export default interface RelatedTableChartsConfig {
  charts?: ChartEntry[]
  generalSettings?: GeneralSettings
  /** If truthy, the world geocoder searches in the extent that the map has when the search box is created. */
  searchExtent?: unknown
}

export interface GeneralSettings {
  /** The symbol of the selected location, or null for the default one. */
  symbol?: { graphicLocationSymbol?: SymbolJSON | null }
  /** In minutes. 0 turns refreshing off. */
  refreshInterval?: number
}

/** One chart: the layer, its related table, and how the records are shown. */
export interface ChartEntry {
  layerDetails: LayerDetails
  chartConfig: ChartConfig
}

export interface LayerDetails {
  polygonLayerInfo: PolygonLayerInfo
  relatedLayerInfo: RelatedLayerInfo
}

interface DescribedLayer extends WebMapDetails {
  /** The ID in the map's layer model. */
  id?: string
  url?: string
  /** The URL of the service, with a slash at the end. */
  baseURL?: string
  layerId?: number | string
  fields?: FieldJSON[]
}

export interface PolygonLayerInfo extends DescribedLayer {
  geometryType?: 'polygon' | 'polyline' | 'point' | '*'
  supportsDistinct?: boolean
}

export interface RelatedLayerInfo extends DescribedLayer {
  relationShipId: number
}

export interface ChartConfig {
  sectionTitle: string
  chartTitle?: string
  description?: string
  chartType?: string
  dataSeriesField?: string
  labelField?: string
  chartColor?: ChartColor
  labelXAxis?: string
  labelYAxis?: string
}

/** Means "no field" in lists and configurations. */
export const noField = 'corvaneCTEmptyOption'

export const colorTypes = {
  singleColor: 'SingleColor',
  byThemeColor: 'ColorByTheme',
  byFieldValue: 'ColorByFieldValue',
} as const

export type ChartColor =
  | { colorType: typeof colorTypes.singleColor; colorInfo: string }
  | { colorType: typeof colorTypes.byThemeColor; colorInfo: { themeName: string; className: string } }
  | { colorType: typeof colorTypes.byFieldValue; colorInfo: FieldColors }

export interface FieldColors {
  layerField: string
  /** Colors by the field's values, converted to text. */
  layerFieldValues: Record<string, string>
}
