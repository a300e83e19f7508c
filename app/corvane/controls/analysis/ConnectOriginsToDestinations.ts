import type FeatureLayer from '../../layers/FeatureLayer'
import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ColumnField from './fields/ColumnField'
import TravelField from './fields/TravelField'
import utils from './utils'

const texts = analysis.analysisTools.ConnectOriginsToDestinations
const { travel } = analysis.analysisTools.form
const keyOptions = { kinds: ['string', 'number'], emptyLabel: texts.inOrder } as const

/** Finds the route from each origin to its destination. */
export default class ConnectOriginsToDestinations extends AnalysisTool {
  protected readonly task = 'ConnectOriginsToDestinations'
  protected readonly resultTitle = texts.result
  #counts = new Map<FeatureLayer, Promise<number>>()

  origins = this.addLayerField('originsLayer', texts.origins)
  destinations = this.addLayerField('destinationsLayer', texts.destinations, { from: 'featureLayers' })
  originKey = this.add('originsLayerRouteIDField', new ColumnField(texts.originKey, this.origins, keyOptions))
  destinationKey = this.add(
    'destinationsLayerRouteIDField',
    new ColumnField(texts.destinationKey, this.destinations, { kinds: keyOptions.kinds }),
  )
  travelMode = this.add('travelMode', new TravelField(travel, this))

  protected override updateFields(): void {
    this.destinationKey.isShown = !!this.originKey.value
    void this.#requireKey()
  }

  /**
   * Requires a field to match by if there are several origins and several destinations, but not equally many. Their
   * order isn't enough then.
   */
  async #requireKey(): Promise<void> {
    const { isLimitedToView } = this
    const layers = [this.origins.layer, this.destinations.layer]
    const counts = layers.map((layer) => (layer && !isLimitedToView ? this.#countFeatures(layer) : 1))
    const [originCount, destinationCount] = await Promise.all(counts)
    const isOutdated = layers[0] !== this.origins.layer || layers[1] !== this.destinations.layer
    if (this.destroyed || isOutdated || isLimitedToView !== this.isLimitedToView) return
    this.originKey.setRequired(
      originCount !== destinationCount && originCount !== 1 && destinationCount !== 1,
    )
    this.destinationKey.isShown = !!this.originKey.value
  }

  /** If the records can't be counted, assumes one. The service will report what is missing. */
  #countFeatures(layer: FeatureLayer): Promise<number> {
    const count = this.#counts.get(layer) ?? utils.getLayerFeatureCount(layer).catch(() => 1)
    this.#counts.set(layer, count)
    return count
  }
}
