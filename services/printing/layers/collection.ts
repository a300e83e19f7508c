import isInScale from '../../../rules/scales/isInScale'
import type { LayerEntry } from '../../catalog/types'
import { attributeOf, symbolsOf } from '../../maps/drawing/rendering'
import type { DrawingInfo, MapSymbol } from '../../maps/drawing/types'
import placeFeatures, { type FeatureJson, type FeatureLayer, groupsOf } from '../../maps/placeFeatures'
import { swatchesOf } from '../../maps/swatches'
import drawnByPage from './drawnByPage'
import type { Kind, LegendItem, Print, Printable } from './Printable'

/** Features that travel with the request. */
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

/** Features with the symbols or the renderers that come with them, the lowest kind first. */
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

/** More symbols than these are no legend. */
const mostSymbols = 30
/** Features that are named beside the symbol that they share. */
const mostNames = 3

/** The symbols of the renderer, or else those that features have of their own, with whose they are. */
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

/** Symbols may only name their pictures. One that can't be read leaves a plain mark. */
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
