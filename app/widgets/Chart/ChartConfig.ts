import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { ChartKind } from 'kesto/controls/Chart'

/** The settings of a column, bar, or line chart. */
export interface AxesRecord {
  /** One color, or all colors of a palette. */
  colors?: string[]
  horizontalAxis?: boolean
  verticalAxis?: boolean
}

export interface PieRecord {
  colors?: string[]
  label?: boolean
}

export type ChartRecord = AxesRecord & PieRecord
export type Operation = 'sum' | 'average' | 'max' | 'min'

/** A configured chart: the fields that its mode needs, and settings for each chart type. */
export interface ChartTask extends Partial<Record<ChartKind, ChartRecord>> {
  url: string
  /** Only the clause is used when the chart is drawn. */
  filter?: { expr?: string | null } | null
  name: string
  description?: string
  mode: 'feature' | 'category' | 'count' | 'field'
  labelField?: string
  categoryField?: string
  valueFields?: string[]
  operation?: Operation | (string & {})
  sortOrder?: 'asc' | 'des' | (string & {})
  symbol?: SymbolJSON | null
  highLightColor?: string
}

export default interface ChartConfig {
  charts: ChartTask[]
}

const kinds: ChartKind[] = ['column', 'bar', 'line', 'pie']

/** The chart types of a task. */
export function kindsOf(task: ChartTask): ChartKind[] {
  return kinds.filter((kind) => task[kind])
}

/** The fields to request for a task. */
export function fieldsOf({ mode, labelField, categoryField, valueFields = [] }: ChartTask): string[] {
  const fieldsByMode: Record<string, (string | undefined)[]> = {
    feature: [...valueFields, labelField],
    category: [...valueFields, categoryField],
    count: [categoryField],
    field: valueFields,
  }
  return [...new Set(fieldsByMode[mode]?.filter((name): name is string => !!name))]
}
