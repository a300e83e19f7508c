import showMarkup from 'toolkit/showMarkup'
import type { Markup } from 'toolkit/template'
import type { Row } from './GridStore'

export interface GridColumn {
  label: string
  /** The property of the rows that the column shows and sorts by. */
  field: string
  className?: string
  hidden?: boolean
  /** Whether to leave the column out of the list of columns that the user can show or hide. */
  unhidable?: boolean
  sortable?: boolean
  /** Returns the value to show if it isn't that of `field`. */
  get?: (row: Row) => unknown
  /**
   * Returns HTML for a value, which is sanitized. `firstValues` are those of the first rows, to choose a matching
   * format.
   */
  formatter?: (value: unknown, firstValues?: unknown[]) => Markup
  firstValues?: unknown[]
  /** Aligns numbers at their ends, so that they are easy to compare. */
  align?: 'end'
  /** The width in pixels. By default, the column fits its first texts. */
  width?: number
}

/** Replaces line breaks, because rows are only one line high. */
export const newLine = ' ↵ '

export function toSingleLine(text: string): string {
  return text.replace(/\s*[\r\n]\s*/g, newLine)
}

export function fillCell(cell: HTMLElement, column: GridColumn, row: Row): void {
  const text = toSingleLine(textOf(column, row))
  if (column.formatter && /[<&]/.test(text)) showMarkup(cell, text)
  else cell.textContent = text
}

export function textOf(column: GridColumn, row: Row): string {
  const value = valueIn(column, row)
  return column.formatter ? column.formatter(value, column.firstValues) : String(value ?? '')
}

export function valueIn({ field, get }: GridColumn, row: Row): unknown {
  return get ? get(row) : row[field]
}

const [minWidth, maxWidth, padding] = [64, 280, 36]

/** The width that fits a column's title and its first texts in this font. */
export function measureColumn(column: GridColumn, rows: Row[], font: string): number {
  const context = (canvasContext ??= document.createElement('canvas').getContext('2d')!)
  context.font = font
  const texts = rows.map((row) => textOf(column, row).replace(/<[^>]*>/g, ''))
  const widths = [column.label, ...texts].map((text) => context.measureText(text).width)
  return Math.round(Math.max(minWidth, Math.min(maxWidth, Math.max(...widths) + padding)))
}

let canvasContext: CanvasRenderingContext2D | undefined
