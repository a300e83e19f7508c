import LayerDrawingOptions from 'corvane/layers/LayerDrawingOptions'
import type OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import type Handle from 'toolkit/Handle'
import type { LayerRecord } from '../InfoSummaryConfig'
import type { Source } from './findSource'
import { symbolFrom } from './symbolRecords'

interface Look {
  /** What to restore when this look is removed. */
  former: unknown
}

/** The looks that panels have given to layers. */
const looks = new Set<Look>()

/** Draws a layer with its configured symbol until the handle is removed. Returns null if it keeps its own. */
export default function drawConfigured(source: Source, { symbolData }: LayerRecord): Handle | null {
  const { symbolType = 'LayerSymbol', symbol: record } = symbolData ?? {}
  const symbol = symbolType === 'LayerSymbol' ? null : symbolFrom(record)
  if (!symbol) return null
  const renderer = new SimpleRenderer(symbol)
  if (source.type !== 'Sublayer') {
    const { layer } = source
    return lend(
      renderer,
      () => layer.renderer,
      (look) => layer.setRenderer(look),
    )
  }
  const { layer, subLayerId } = source
  if (!layer.supportsDynamicLayers) {
    console.error('Error setting the new renderer...will use the default rendering of the layer')
    return null
  }
  const read = () => layer.layerDrawingOptions?.[subLayerId]
  return lend(new LayerDrawingOptions({ ...read(), renderer }), read, (look) =>
    setOptions(layer, subLayerId, look),
  )
}

/** Gives a layer a look until the handle is removed. Several panels can do this, and close in any order. */
function lend<T>(own: T, read: () => T, write: (look: T) => void): Handle {
  const look: Look = { former: read() }
  looks.add(look)
  write(own)
  return {
    remove() {
      looks.delete(look)
      const next = [...looks].find(({ former }) => former === own)
      if (next) next.former = look.former
      // If something else has changed the look in the meantime, it stays.
      else if (read() === own) write(look.former as T)
    },
  }
}

/** Sets how one sublayer is drawn, and leaves the others as they are. */
function setOptions(
  layer: OrluneDynamicMapServiceLayer,
  id: number,
  options: LayerDrawingOptions | null | undefined,
): void {
  const all = [...(layer.layerDrawingOptions ?? [])]
  all[id] = options
  layer.setLayerDrawingOptions(all.some(Boolean) ? all : null)
}
