import isInScale from '../../../rules/scales/isInScale'
import type { LayerEntry } from '../../catalog/types'
import { attributeOf, symbolsOf } from '../../maps/drawing/rendering'
import type { DrawingInfo, MapSymbol } from '../../maps/drawing/types'
import prepareFeatures, { type FeatureJson, type FeatureLayer, groupBy } from '../../maps/prepareFeatures'
import { swatchesOf } from '../../maps/swatches'
import createPagePainter from './createPagePainter'
import type { LegendItem, PrepareLayer, Print, Printable } from './Printable'

/** Features that the page sent with the request. */
const collection: PrepareLayer = ({ featureCollection }, print) => {
  const layers = featureCollection?.layers
  if (!Array.isArray(layers)) return
  return createPrintable(
    layers.flatMap(({ layerDefinition = {}, featureSet }) => {
      const { name = '', ...definition } = layerDefinition
      if (!featureSet?.features?.length || !isInScale(print.view.scale, layerDefinition)) return []
      const { features, spatialReference } = featureSet
      return { ...definition, name, features, spatialReference }
    }),
    print,
  )
}
export default collection

/** Makes features printable, with their own symbols or renderers. The bottom layer comes first. */
export async function createPrintable(featureLayers: FeatureLayer[], print: Print): Promise<Printable> {
  const { database, view, localeOptions } = print
  const symbols = featureLayers.flatMap(({ drawingInfo, features }) => [
    ...symbolsOf(drawingInfo?.renderer ?? {}),
    ...features.map(({ symbol }) => symbol),
  ])
  await fetchImages(symbols, print)
  const { layers, read } = await prepareFeatures(database, featureLayers, view)
  return {
    ...createPagePainter({ view, layers, localeOptions }, read),
    legend: () =>
      layers.map(({ id, layer: { name, fields }, drawingInfo }) => ({
        id,
        name,
        items: itemsOf(drawingInfo, fields, featureLayers[id].features),
      })),
  }
}

/** If features have more symbols of their own, the legend lists none of them. */
const maxSymbols = 30
/** How many features that share a symbol are named next to it. */
const maxNames = 3

/** The renderer's symbols, or else those of the features, with the features' names. */
function itemsOf(
  drawingInfo: DrawingInfo,
  fields: LayerEntry['fields'],
  features: FeatureJson[],
): LegendItem[] {
  const swatches = swatchesOf(drawingInfo.renderer, fields)
  if (swatches.length) return swatches.map((swatch) => ({ ...swatch, drawingInfo }))
  const withSymbols = features.filter(({ symbol }) => symbol && symbol.type !== 'corvaneTS')
  const groups = [...groupBy(withSymbols, ({ symbol }) => JSON.stringify(symbol)).values()]
  if (groups.length > maxSymbols) return []
  return groups.map((group) => {
    const names = new Set(group.map(({ attributes = {} }) => String(attributeOf(attributes, 'name') ?? '')))
    const label = [...names].filter(Boolean).slice(0, maxNames).join(', ')
    return { label: names.size > maxNames ? `${label} …` : label, symbol: group[0].symbol }
  })
}

/** Loads images that symbols refer to by URL. If that fails, the symbol becomes a plain marker. */
async function fetchImages(symbols: (MapSymbol | null | undefined)[], { reader }: Print) {
  const remoteSymbols = new Set(
    symbols.filter((symbol) => symbol && 'url' in symbol && symbol.url && !symbol.imageData),
  )
  const byUrl = groupBy([...remoteSymbols], (symbol) => (symbol as { url: string }).url)
  await Promise.all(
    [...byUrl].map(async ([url, group]) => {
      if (!url || url.startsWith('data:')) return
      const image = await reader.read(url).catch(() => undefined)
      if (!image) return
      for (const symbol of group) Object.assign(symbol!, { imageData: image.data.toString('base64') })
    }),
  )
}
