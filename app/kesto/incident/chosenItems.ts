import type { DescribedFields } from 'corvane/layers/fieldText'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type { ChosenField, Measure, TabConfig } from './IncidentConfig'

export interface ChosenItem extends ChosenField {
  type: Measure | 'out'
}

/** What a tab shows of a layer, whichever of the two widgets has stored it. */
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
