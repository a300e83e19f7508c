/*
 * Turns the items selected for a tab into the structure that a widget stores: one flat list of
 * fields for advConfig, or lists grouped by type for advStat. Each format's key names the member
 * of TabConfig whose shape its write method returns.
 */
import type { SelectedItem } from '../getSelectedItems'
import type { SelectedField, TabConfig } from '../IncidentConfig'

type Key = 'advConfig' | 'advStat'

/** How one of the two widgets stores what its tabs show. */
export interface TabFormat<K extends Key = Key> {
  key: K
  write(url: string, items: SelectedItem[]): NonNullable<TabConfig[K]>
}

export const advConfigFormat: TabFormat<'advConfig'> = {
  key: 'advConfig',
  write: (url, items) => ({
    url,
    fields: items.map(({ type, expression, label }) => ({ value: 0, type, expression, label })),
  }),
}

export const advStatFormat: TabFormat<'advStat'> = {
  key: 'advStat',
  write: (url, items) => {
    // A list exists only for types that occur: one "sum" and two "out" items give a sum list of
    // one and an outFields list of two, whose labels are the expressions.
    const stats: Record<string, SelectedField[]> = {}
    for (const { type, expression, label } of items)
      if (type === 'out') (stats['outFields'] ??= []).push({ value: 0, expression, label: expression })
      else (stats[type] ??= []).push({ value: 0, expression, label })
    return { url, stats }
  },
}
