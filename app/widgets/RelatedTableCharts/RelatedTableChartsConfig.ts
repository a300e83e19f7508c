import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { FieldJSON } from 'corvane/tasks/FeatureSet'
import type { WebMapDetails } from 'kesto/places/layerDetails'

/** What the widget's configuration holds. */
export default interface RelatedTableChartsConfig {
  charts?: ChartEntry[]
  generalSettings?: GeneralSettings
  /** Any true value has the world's geocoder search in the current extent. */
  searchExtent?: unknown
}

export interface GeneralSettings {
  /** Of the place that the charts are for; null for the usual one. */
  symbol?: { graphicLocationSymbol?: SymbolJSON | null }
  /** Minutes, 0 for never. */
  refreshInterval?: number
}

/** One chart: whose records of which table it shows, and how. */
export interface ChartEntry {
  layerDetails: LayerDetails
  chartConfig: ChartConfig
}

export interface LayerDetails {
  polygonLayerInfo: PolygonLayerInfo
  relatedLayerInfo: RelatedLayerInfo
}

interface DescribedLayer extends WebMapDetails {
  /** In the map's layer model. */
  id?: string
  url?: string
  /** The address of the service, with a slash at its end. */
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

/** Stands for no field in lists and configurations. */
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
  /** By the values as texts. */
  layerFieldValues: Record<string, string>
}
