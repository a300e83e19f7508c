import type FeatureLayer from 'corvane/layers/FeatureLayer'
import LayerDrawingOptions from 'corvane/layers/LayerDrawingOptions'
import type OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import type Handle from 'toolkit/Handle'
import type { LayerRecord } from '../InfoSummaryConfig'
import type { Source } from './findSource'
import { symbolFrom } from './symbolRecords'

interface AppliedStyle {
  style: unknown
  /** The layer's style before this one was applied. */
  previous: unknown
}

/** The styles that panels have applied to layers. */
const appliedStyles = new Set<AppliedStyle>()

/** Draws a layer with its configured symbol until the handle is removed. Returns null if it keeps its own. */
export default function drawConfigured(source: Source, { symbolData }: LayerRecord): Handle | null {
  const { symbolType = 'LayerSymbol', symbol: record } = symbolData ?? {}
  const symbol = symbolType === 'LayerSymbol' ? null : symbolFrom(record)
  if (!symbol) return null
  const renderer = new SimpleRenderer(symbol)
  if (source.type !== 'Sublayer') {
    const { layer } = source
    return applyStyle(
      renderer,
      () => layer.renderer,
      (style) => layer.setRenderer(style),
    )
  }
  const { layer, subLayerId } = source
  if (!layer.supportsDynamicLayers) {
    console.error('Error setting the new renderer...will use the default rendering of the layer')
    return null
  }
  const read = () => layer.layerDrawingOptions?.[subLayerId]
  return applyStyle(new LayerDrawingOptions({ ...read(), renderer }), read, (options) =>
    setOptions(layer, subLayerId, options),
  )
}

/** How a layer is drawn without the symbols that panels have applied. */
export function getOwnRenderer({ renderer }: Pick<FeatureLayer, 'renderer'>): FeatureLayer['renderer'] {
  const applied = [...appliedStyles].find(({ style }) => style === renderer)
  return applied ? getOwnRenderer({ renderer: applied.previous as typeof renderer }) : renderer
}

/** Applies a style to a layer until the handle is removed. Several panels can do this, and close in any order. */
function applyStyle<T>(newStyle: T, read: () => T, write: (style: T) => void): Handle {
  const appliedStyle: AppliedStyle = { style: newStyle, previous: read() }
  appliedStyles.add(appliedStyle)
  write(newStyle)
  return {
    remove() {
      appliedStyles.delete(appliedStyle)
      const next = [...appliedStyles].find(({ previous }) => previous === newStyle)
      if (next) next.previous = appliedStyle.previous
      // If something else has changed the style in the meantime, keep that change.
      else if (read() === newStyle) write(appliedStyle.previous as T)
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
