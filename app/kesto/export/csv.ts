import { unparse } from 'papaparse'
import { formula } from 'rules/texts/formula'

type Attributes = Record<string, unknown>

/** A string is both the name and the title of a column. */
export type Column = string | { name: string; alias?: string | null }

export function csvHeader(columns: Column[]): string {
  return formatLines([
    columns.map((column) => (typeof column === 'string' ? column : column.alias || column.name)),
  ])
}

export function csvLines(columns: Column[], records: Attributes[]): string {
  const names = columns.map((column) => (typeof column === 'string' ? column : column.name))
  return formatLines(records.map((record) => names.map((name) => record[name])))
}

/** Spreadsheets need CR LF after every line. False and missing values become empty cells. */
function formatLines(rows: unknown[][]): string {
  if (!rows.length) return ''
  const cells = rows.map((row) => row.map((value) => (value || typeof value === 'number' ? value : '')))
  return `${unparse(cells, { newline: '\r\n', escapeFormulae: formula })}\r\n`
}
