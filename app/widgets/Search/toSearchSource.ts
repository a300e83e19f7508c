import type { SearchSource } from 'corvane/controls/Search'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import kindOf from 'corvane/layers/fieldKinds'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import Locator from 'corvane/tasks/locator'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import { popupTemplateOf } from 'kesto/LayerInfos/popups'
import { stripHTML } from 'toolkit/html'
import { type ConfiguredSource, defaults, type LayerSource, type LocatorSource } from './SearchConfig'
import utils, { sourceTimeout } from './utils'

/** Converts a configured source for the search control. Returns null if it's invalid. */
export default function toSearchSource(
  source: ConfiguredSource,
  layerInfos: LayerInfos,
): SearchSource | null {
  if (!source?.url) return null
  if (source.type === 'locator') return fromLocator(source)
  return source.type === 'query' ? fromLayer(source, layerInfos) : null
}

function createCommonOptions({ name, placeholder, ...source }: ConfiguredSource): SearchSource {
  return {
    name: stripHTML(name),
    placeholder: stripHTML(placeholder),
    outFields: ['*'],
    maxResults: source.maxResults || defaults.maxResults,
    zoomScale: source.zoomScale || defaults.zoomScale,
    useMapExtent: !!source.searchInCurrentMapExtent,
  }
}

function fromLocator(source: LocatorSource): SearchSource {
  return {
    ...createCommonOptions({ ...source, name: source.name || utils.getGeocoderName(source.url) }),
    locator: new Locator(source.url),
    singleLineFieldName: source.singleLineFieldName ?? '',
    countryCode: source.countryCode ?? '',
    maxSuggestions: source.maxSuggestions,
    localSearchOptions: { minScale: 300_000, distance: 50_000 },
  }
}

function fromLayer(source: LayerSource, layerInfos: LayerInfos): SearchSource {
  const { url, layerId, name, searchFields, displayField } = source
  let layer: FeatureLayer | undefined
  let loadStartedAt = 0
  const searchSource: SearchSource = {
    ...createCommonOptions(source),
    /**
     * Null while the layer is slow to load, so that searches don't wait for it. If loading failed, it's tried again.
     */
    get featureLayer() {
      if (!layer || layer.loadError) {
        layer = new FeatureLayer(url, { outFields: ['*'], mode: FeatureLayer.MODE_SELECTION })
        layer.once('load', () => completeSource(layer!))
        loadStartedAt = Date.now()
      }
      return layer.loaded || Date.now() - loadStartedAt < sourceTimeout ? layer : null
    },
    displayField,
    exactMatch: !!source.exactMatch,
    maxSuggestions: source.maxSuggestions || defaults.maxSuggestions,
  }
  const completeSource = (layer: FeatureLayer) => {
    searchSource.name ||= layer.name
    // On another map, the layer may have another ID, and its ID may belong to another layer. So match the URL first.
    const candidates = layerId ? layerInfos.findAll({ url }) : []
    const info = candidates.find(({ id }) => id === layerId) ?? candidates.find(({ title }) => title === name)
    // If the layer's pop-up is turned off, its search results have none, either.
    const infoTemplate = info
      ? info.getInfoTemplate()
      : popupTemplateOf(
          { fields: layer.fields, displayField: displayField || layer.displayField },
          searchSource.name,
        )
    searchSource.searchFields = searchFields?.length ? searchFields : readableFields(layer)
    if (infoTemplate) searchSource.infoTemplate = infoTemplate
    if (layer.geometryType === 'corvaneGeometryPolygon') searchSource.highlightSymbol = createAreaSymbol()
  }
  return searchSource
}

/** A transparent fill, so that users see what is in the area they searched for. */
function createAreaSymbol(): SimpleFillSymbol {
  const [red, green, blue] = [227, 139, 79]
  const outline = new SimpleLineSymbol('solid', [red, green, blue], 2)
  return new SimpleFillSymbol('solid', outline, [red, green, blue, 0.15])
}

function readableFields({ fields, objectIdField }: FeatureLayer): string[] {
  return fields
    .filter(({ name, type }) => kindOf(type) !== 'data' && name !== objectIdField)
    .map(({ name }) => name)
}
