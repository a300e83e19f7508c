/*
 * Builds up to two legend rows for a temporal renderer, the current observations before the
 * previous ones.
 */
import jsapi from '../../nls/jsapi'
import type Renderer from '../../renderers/Renderer'
import type SimpleRenderer from '../../renderers/SimpleRenderer'
import type TemporalRenderer from '../../renderers/TemporalRenderer'
import type { Row } from './rowsTable'
import swatch from './swatch'

/** The symbols for current and previous observations. */
export default function temporalRows(renderer: TemporalRenderer, opacity: number): Row[] {
  const { NLS_currentObservations: now, NLS_previousObservations: before } = jsapi.widgets.legend
  const rowOf = (part: Renderer | null | undefined, name: string): Row[] => {
    // Only a simple renderer has a single symbol for a row. A missing renderer or another type
    // adds none.
    if (part?.type !== 'simple') return []
    const { symbol, label } = part as SimpleRenderer
    // Without a symbol, the row still shows its label.
    return [{ symbol: symbol && swatch(symbol, { opacity }), label: label || name }]
  }
  return [...rowOf(renderer.latestObservationRenderer, now), ...rowOf(renderer.observationRenderer, before)]
}
