import type { DescribedFields } from 'corvane/layers/fieldText'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type { ChosenField, Measure, TabConfig } from './IncidentConfig'

export interface ChosenItem extends ChosenField {
  type: Measure | 'out'
}

/** What a tab is to show of a layer, in whichever of the two forms it was chosen. */
export default function chosenItems(tab: TabConfig, { fields }: DescribedFields = {}): ChosenItem[] {
  const { advConfig, advStat } = withLayerFieldNames(
    { advConfig: tab.advConfig, advStat: tab.advStat },
    fields,
  )
  if (advConfig?.fields) return advConfig.fields
  return Object.entries(advStat?.stats ?? {}).flatMap(([kind, items]) =>
    items.map((item) => ({ ...item, type: kind === 'outFields' ? 'out' : (kind as Measure) })),
  )
}
