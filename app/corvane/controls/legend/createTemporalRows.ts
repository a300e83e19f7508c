import jsapi from '../../nls/jsapi'
import type Renderer from '../../renderers/Renderer'
import type SimpleRenderer from '../../renderers/SimpleRenderer'
import type TemporalRenderer from '../../renderers/TemporalRenderer'
import createSwatch from './createSwatch'
import type { Row } from './rowsTable'

/** The symbols for current and previous observations. */
export default function createTemporalRows(renderer: TemporalRenderer, opacity: number): Row[] {
  const { NLS_currentObservations: currentLabel, NLS_previousObservations: previousLabel } =
    jsapi.widgets.legend
  const createRow = (part: Renderer | null | undefined, name: string): Row[] => {
    if (part?.type !== 'simple') return []
    const { symbol, label } = part as SimpleRenderer
    return [{ symbol: symbol && createSwatch(symbol, { opacity }), label: label || name }]
  }
  return [
    ...createRow(renderer.latestObservationRenderer, currentLabel),
    ...createRow(renderer.observationRenderer, previousLabel),
  ]
}
