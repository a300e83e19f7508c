import LayerDrawingOptions from 'corvane/layers/LayerDrawingOptions'
import type OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import type Handle from 'toolkit/Handle'
import type { LayerRecord } from '../InfoSummaryConfig'
import type { Source } from './findSource'
import { symbolFrom } from './symbolRecords'

/** Draws a layer with its configured symbol, until the handle is let go of; null where it keeps its own. */
export default function drawConfigured(source: Source, { symbolData }: LayerRecord): Handle | null {
  const { symbolType = 'LayerSymbol', symbol: record } = symbolData ?? {}
  const symbol = symbolType === 'LayerSymbol' ? null : symbolFrom(record)
  if (!symbol) return null
  const renderer = new SimpleRenderer(symbol)
  if (source.type !== 'Sublayer') {
    const { layer } = source
    const { renderer: former } = layer
    layer.setRenderer(renderer)
    // Who has given it another one meanwhile wants that.
    return { remove: () => layer.renderer === renderer && layer.setRenderer(former) }
  }
  const { layer, subLayerId } = source
  if (!layer.supportsDynamicLayers) {
    console.error('Error setting the new renderer...will use the default rendering of the layer')
    return null
  }
  const former = layer.layerDrawingOptions?.[subLayerId]
  setOptions(layer, subLayerId, new LayerDrawingOptions({ ...former, renderer }))
  return { remove: () => setOptions(layer, subLayerId, former) }
}

/** Leaves what the other sublayers are drawn by. */
function setOptions(
  layer: OrluneDynamicMapServiceLayer,
  id: number,
  options: LayerDrawingOptions | null | undefined,
): void {
  const all = [...(layer.layerDrawingOptions ?? [])]
  all[id] = options
  layer.setLayerDrawingOptions(all.some(Boolean) ? all : null)
}
