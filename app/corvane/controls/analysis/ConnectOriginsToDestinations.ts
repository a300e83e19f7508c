import type FeatureLayer from '../../layers/FeatureLayer'
import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ColumnField from './fields/ColumnField'
import TravelField from './fields/TravelField'
import utils from './utils'

const texts = analysis.analysisTools.ConnectOriginsToDestinations
const { travel } = analysis.analysisTools.form
const keys = { kinds: ['string', 'number'], nothing: texts.inOrder } as const

/** Finds the route from each origin to its destination. */
export default class ConnectOriginsToDestinations extends AnalysisTool {
  protected readonly task = 'ConnectOriginsToDestinations'
  protected readonly resultTitle = texts.result
  #counts = new Map<FeatureLayer, Promise<number>>()

  origins = this.layer('originsLayer', texts.origins)
  destinations = this.layer('destinationsLayer', texts.destinations, { from: 'featureLayers' })
  originKey = this.add('originsLayerRouteIDField', new ColumnField(texts.originKey, this.origins, keys))
  destinationKey = this.add(
    'destinationsLayerRouteIDField',
    new ColumnField(texts.destinationKey, this.destinations, { kinds: keys.kinds }),
  )
  travelMode = this.add('travelMode', new TravelField(travel, this))

  protected override adapt(): void {
    this.destinationKey.isShown = !!this.originKey.value
    void this.#askForKey()
  }

  /**
   * Requires a field to match by if there are several origins and several destinations, but not equally many. Their
   * order isn't enough then.
   */
  async #askForKey(): Promise<void> {
    const { isInView } = this
    const layers = [this.origins.layer, this.destinations.layer]
    const counts = layers.map((layer) => (layer && !isInView ? this.#countOf(layer) : 1))
    const [from, to] = await Promise.all(counts)
    const isOld = layers[0] !== this.origins.layer || layers[1] !== this.destinations.layer
    if (this.destroyed || isOld || isInView !== this.isInView) return
    this.originKey.need(from !== to && from !== 1 && to !== 1)
    this.destinationKey.isShown = !!this.originKey.value
  }

  /** If the records can't be counted, assumes one. The service will report what is missing. */
  #countOf(layer: FeatureLayer): Promise<number> {
    const known = this.#counts.get(layer) ?? utils.getLayerFeatureCount(layer).catch(() => 1)
    this.#counts.set(layer, known)
    return known
  }
}
