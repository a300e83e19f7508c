import type { SearchSource } from 'corvane/controls/Search'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import kindOf from 'corvane/layers/fieldKinds'
import whenLoaded from 'corvane/layers/whenLoaded'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import Locator from 'corvane/tasks/locator'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import { popupTemplateOf } from 'kesto/LayerInfos/popups'
import { stripHTML } from 'toolkit/html'
import { escapeHTML } from 'toolkit/template'
import within from 'toolkit/within'
import { type ConfiguredSource, type LayerSource, type LocatorSource, usual } from './SearchConfig'
import { patience } from './utils'

/** A source as the search control takes it. Null for what isn't one; fails when a layer can't be read in time. */
export default async function toSearchSource(
  source: ConfiguredSource,
  layerInfos: LayerInfos,
): Promise<SearchSource | null> {
  if (!source?.url) return null
  if (source.type === 'locator') return ofLocator(source)
  return source.type === 'query' ? ofLayer(source, layerInfos) : null
}

function common({ name, placeholder, ...source }: ConfiguredSource): SearchSource {
  return {
    name: stripHTML(name),
    placeholder: stripHTML(placeholder),
    outFields: ['*'],
    maxResults: source.maxResults || usual.maxResults,
    zoomScale: source.zoomScale || usual.zoomScale,
    useMapExtent: !!source.searchInCurrentMapExtent,
  }
}

function ofLocator(source: LocatorSource): SearchSource {
  return {
    ...common(source),
    locator: new Locator(source.url),
    singleLineFieldName: source.singleLineFieldName ?? '',
    countryCode: source.countryCode ?? '',
    maxSuggestions: source.maxSuggestions,
    localSearchOptions: { minScale: 300_000, distance: 50_000 },
  }
}

async function ofLayer(source: LayerSource, layerInfos: LayerInfos): Promise<SearchSource> {
  const { url, layerId, searchFields, displayField } = source
  const layer = new FeatureLayer(url, { outFields: ['*'], mode: FeatureLayer.MODE_SELECTION })
  await within(patience, whenLoaded(layer))
  const info = layerInfos.find({ id: layerId })
  // A layer whose pop-up is off has none here either.
  const infoTemplate = info ? info.getInfoTemplate() : templateOf(source, layer)
  return {
    ...common(source),
    featureLayer: layer,
    searchFields: searchFields?.length ? searchFields : readableFields(layer),
    displayField,
    exactMatch: !!source.exactMatch,
    maxSuggestions: source.maxSuggestions || usual.maxSuggestions,
    ...(infoTemplate && { infoTemplate }),
    ...(layer.geometryType === 'corvaneGeometryPolygon' && { highlightSymbol: areaMark() }),
  }
}

/** Whoever looks for an area wants to see what lies in it. */
function areaMark(): SimpleFillSymbol {
  const [red, green, blue] = [227, 139, 79]
  const edge = new SimpleLineSymbol('solid', [red, green, blue], 2)
  return new SimpleFillSymbol('solid', edge, [red, green, blue, 0.15])
}

function templateOf({ name, displayField }: LayerSource, layer: FeatureLayer) {
  const { fields } = layer
  return popupTemplateOf(
    { fields, displayField: displayField || layer.displayField },
    escapeHTML(stripHTML(name)),
  )
}

function readableFields({ fields, objectIdField }: FeatureLayer): string[] {
  return fields
    .filter(({ name, type }) => kindOf(type) !== 'data' && name !== objectIdField)
    .map(({ name }) => name)
}
