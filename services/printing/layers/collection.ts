import isInScale from '../../../rules/scales/isInScale'
import type { LayerEntry } from '../../catalog/types'
import { attributeOf, symbolsOf } from '../../maps/drawing/rendering'
import type { DrawingInfo, MapSymbol } from '../../maps/drawing/types'
import placeFeatures, { type FeatureJson, type FeatureLayer, groupsOf } from '../../maps/placeFeatures'
import { swatchesOf } from '../../maps/swatches'
import drawnByPage from './drawnByPage'
import type { Kind, LegendItem, Print, Printable } from './Printable'

/** Features that the page sent with the request. */
const collection: Kind = ({ featureCollection }, print) => {
  const layers = featureCollection?.layers
  if (!Array.isArray(layers)) return
  return printable(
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
export async function printable(features: FeatureLayer[], print: Print): Promise<Printable> {
  const { database, view, localeOptions } = print
  const symbols = features.flatMap(({ drawingInfo, features }) => [
    ...symbolsOf(drawingInfo?.renderer ?? {}),
    ...features.map(({ symbol }) => symbol),
  ])
  await fetchPictures(symbols, print)
  const { layers, read } = await placeFeatures(database, features, view)
  return {
    ...drawnByPage({ view, layers, localeOptions }, read),
    legend: () =>
      layers.map(({ id, layer: { name, fields }, drawingInfo }) => ({
        id,
        name,
        items: itemsOf(drawingInfo, fields, features[id].features),
      })),
  }
}

/** If features have more symbols of their own, the legend lists none of them. */
const mostSymbols = 30
/** How many features that share a symbol are named next to it. */
const mostNames = 3

/** The renderer's symbols, or else those of the features, with the features' names. */
function itemsOf(
  drawingInfo: DrawingInfo,
  fields: LayerEntry['fields'],
  features: FeatureJson[],
): LegendItem[] {
  const swatches = swatchesOf(drawingInfo.renderer, fields)
  if (swatches.length) return swatches.map((swatch) => ({ ...swatch, drawingInfo }))
  const drawn = features.filter(({ symbol }) => symbol && symbol.type !== 'corvaneTS')
  const alike = [...groupsOf(drawn, ({ symbol }) => JSON.stringify(symbol)).values()]
  if (alike.length > mostSymbols) return []
  return alike.map((some) => {
    const names = new Set(some.map(({ attributes = {} }) => String(attributeOf(attributes, 'name') ?? '')))
    const label = [...names].filter(Boolean).slice(0, mostNames).join(', ')
    return { label: names.size > mostNames ? `${label} …` : label, symbol: some[0].symbol }
  })
}

/** Loads images that symbols refer to by URL. If that fails, the symbol becomes a plain marker. */
async function fetchPictures(symbols: (MapSymbol | null | undefined)[], { reader }: Print) {
  const wanted = new Set(
    symbols.filter((symbol) => symbol && 'url' in symbol && symbol.url && !symbol.imageData),
  )
  const byAddress = groupsOf([...wanted], (symbol) => (symbol as { url: string }).url)
  await Promise.all(
    [...byAddress].map(async ([address, some]) => {
      if (!address || address.startsWith('data:')) return
      const picture = await reader.read(address).catch(() => undefined)
      if (!picture) return
      for (const symbol of some) Object.assign(symbol!, { imageData: picture.data.toString('base64') })
    }),
  )
}
