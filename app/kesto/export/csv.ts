import { unparse } from 'papaparse'
import { formula } from 'rules/texts/formula'

type Attributes = Record<string, unknown>

/** A text is a column's name and title in one. */
export type Column = string | { name: string; alias?: string | null }

export function csvHead(columns: Column[]): string {
  return lines([columns.map((column) => (typeof column === 'string' ? column : column.alias || column.name))])
}

export function csvLines(columns: Column[], records: Attributes[]): string {
  const names = columns.map((column) => (typeof column === 'string' ? column : column.name))
  return lines(records.map((record) => names.map((name) => record[name])))
}

/** Spreadsheets want CR LF after every line; false and nothing are empty cells. */
function lines(rows: unknown[][]): string {
  if (!rows.length) return ''
  const cells = rows.map((row) => row.map((value) => (value || typeof value === 'number' ? value : '')))
  return `${unparse(cells, { newline: '\r\n', escapeFormulae: formula })}\r\n`
}
