import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { ChartKind } from 'kesto/controls/Chart'

/** Of columns, bars and lines. */
export interface AxesRecord {
  /** One colour, or all of a palette. */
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

/** What is charted, as it is configured: the fields that the mode needs, and a record for each kind of chart. */
export interface ChartTask extends Partial<Record<ChartKind, ChartRecord>> {
  url: string
  /** The clause is all that counts when the chart is drawn. */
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

/** The kinds of charts that a task is drawn as. */
export function kindsOf(task: ChartTask): ChartKind[] {
  return kinds.filter((kind) => task[kind])
}

/** The fields that a task's records are asked for. */
export function fieldsOf({ mode, labelField, categoryField, valueFields = [] }: ChartTask): string[] {
  const names: Record<string, (string | undefined)[]> = {
    feature: [...valueFields, labelField],
    category: [...valueFields, categoryField],
    count: [categoryField],
    field: valueFields,
  }
  return [...new Set(names[mode]?.filter((name): name is string => !!name))]
}
