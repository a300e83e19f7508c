import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ColumnField from './fields/ColumnField'
import TravelField from './fields/TravelField'

const texts = analysis.analysisTools.ConnectOriginsToDestinations
const { travel } = analysis.analysisTools.form
const keys = { kinds: ['string', 'number'], nothing: texts.inOrder } as const

/** Finds the way from each place to its destination. */
export default class ConnectOriginsToDestinations extends AnalysisTool {
  protected readonly task = 'ConnectOriginsToDestinations'
  protected readonly resultTitle = texts.result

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
  }
}
