import jsapi from '../../nls/jsapi'
import type Renderer from '../../renderers/Renderer'
import type SimpleRenderer from '../../renderers/SimpleRenderer'
import type { Row } from './rowsTable'
import swatch from './swatch'

/** What a legend reads of a renderer that draws where things are apart from where they were. */
export interface TemporalRenderer {
  type: 'temporal'
  latestObservationRenderer?: Renderer | null
  observationRenderer?: Renderer | null
}

/** What a legend reads of a renderer that has others for ranges of scales, or of zoom levels. */
export interface ScaleDependentRenderer {
  type: 'scaleDependent'
  rangeType?: 'zoom' | 'scale'
  getRenderer(at: number): Renderer | null
}

export function temporalRows(renderer: TemporalRenderer, opacity: number): Row[] {
  const { NLS_currentObservations: now, NLS_previousObservations: before } = jsapi.widgets.legend
  const rowOf = (part: Renderer | null | undefined, name: string): Row[] => {
    if (part?.type !== 'simple') return []
    const { symbol, label } = part as SimpleRenderer
    return [{ symbol: symbol && swatch(symbol, { opacity }), label: label || name }]
  }
  return [...rowOf(renderer.latestObservationRenderer, now), ...rowOf(renderer.observationRenderer, before)]
}
