import type { ChosenField, Measure, TabConfig } from './IncidentConfig'

export interface ChosenItem extends ChosenField {
  type: Measure | 'out'
}

/** What a tab is to show, in whichever of the two forms it was chosen. */
export default function chosenItems({ advConfig, advStat }: TabConfig): ChosenItem[] {
  if (advConfig?.fields) return advConfig.fields
  return Object.entries(advStat?.stats ?? {}).flatMap(([kind, items]) =>
    items.map((item) => ({ ...item, type: kind === 'outFields' ? 'out' : (kind as Measure) })),
  )
}
