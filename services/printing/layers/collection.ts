import { isInRange } from '../../maps/chooseLayers'
import { symbolsOf } from '../../maps/drawing/rendering'
import type { MapSymbol } from '../../maps/drawing/types'
import paintMap from '../../maps/paintMap'
import placeFeatures, { type FeatureLayer, groupsOf } from '../../maps/placeFeatures'
import { swatchesOf } from '../../maps/swatches'
import type { Kind, Print, Printable } from './Printable'

/** Features that travel with the request. */
const collection: Kind = ({ featureCollection }, print) => {
  const layers = featureCollection?.layers
  if (!Array.isArray(layers)) return
  return printable(
    layers.flatMap(({ layerDefinition = {}, featureSet }) => {
      const { minScale, maxScale, name = '', ...definition } = layerDefinition
      if (!featureSet?.features?.length || !isInRange(print.view.scale, minScale, maxScale)) return []
      const { features, spatialReference } = featureSet
      return { ...definition, name, features, spatialReference }
    }),
    print,
  )
}
export default collection

/** Features with the symbols or the renderers that come with them, the lowest kind first. */
export async function printable(features: FeatureLayer[], print: Print): Promise<Printable> {
  const { run, view } = print
  const symbols = features.flatMap(({ drawingInfo, features }) => [
    ...symbolsOf(drawingInfo?.renderer ?? {}),
    ...features.map(({ symbol }) => symbol),
  ])
  await fetchPictures(symbols, print)
  const { layers, read } = await placeFeatures(run.context.database, features, view)
  return {
    paint: (context) => paintMap(context, { view, layers }, read),
    legend: () =>
      layers.map(({ id, layer: { name }, drawingInfo }) => ({
        ...{ id, name },
        items: swatchesOf(drawingInfo.renderer).map((swatch) => ({ ...swatch, drawingInfo })),
      })),
  }
}

/** Symbols may only name their pictures. One that can't be read leaves a plain mark. */
async function fetchPictures(symbols: (MapSymbol | null | undefined)[], { reader, run }: Print) {
  const wanted = new Set(
    symbols.filter((symbol) => symbol && 'url' in symbol && symbol.url && !symbol.imageData),
  )
  const byAddress = groupsOf([...wanted], (symbol) => (symbol as { url: string }).url)
  await Promise.all(
    [...byAddress].map(async ([address, some]) => {
      if (!address || address.startsWith('data:')) return
      const picture = await reader.read(address).catch(() => run.signal.throwIfAborted())
      if (!picture) return
      for (const symbol of some) Object.assign(symbol!, { imageData: picture.data.toString('base64') })
    }),
  )
}
