import type { DescribedFields } from 'corvane/layers/fieldText'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type { Measure, SelectedField, TabConfig } from './IncidentConfig'

export interface SelectedItem extends SelectedField {
  type: Measure | 'out'
}

/** What a tab shows of a layer, whichever of the two widgets has stored it. */
export default function getSelectedItems(tab: TabConfig, { fields }: DescribedFields = {}): SelectedItem[] {
  const { advConfig, advStat } = withLayerFieldNames(
    { advConfig: tab.advConfig, advStat: tab.advStat },
    fields,
  )
  if (advConfig?.fields) return advConfig.fields
  return Object.entries(advStat?.stats ?? {}).flatMap(([kind, items]) =>
    items.map((item) => ({ ...item, type: kind === 'outFields' ? 'out' : (kind as Measure) })),
  )
}
