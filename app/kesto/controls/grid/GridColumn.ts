import showMarkup from 'toolkit/showMarkup'
import type { Markup } from 'toolkit/template'
import type { Row } from './GridStore'

export interface GridColumn {
  label: string
  /** The rows' member that is shown, and that the rows are ordered by. */
  field: string
  className?: string
  hidden?: boolean
  /** The user isn't offered to show it. */
  unhidable?: boolean
  sortable?: boolean
  /** The value to show, where it isn't the member itself. */
  get?: (row: Row) => unknown
  /** Markup for the value, which is sanitised. The column's first values tell what it looks well beside. */
  formatter?: (value: unknown, first?: unknown[]) => Markup
  first?: unknown[]
  /** Numbers are compared from their ends. */
  align?: 'end'
  /** Pixels; without them as wide as its first texts. */
  width?: number
}

/** A row is one line high: where a text begins a new one, there is this. */
export const newLine = ' ↵ '

export function inLine(text: string): string {
  return text.replace(/\s*[\r\n]\s*/g, newLine)
}

export function fillCell(cell: HTMLElement, column: GridColumn, row: Row): void {
  const text = inLine(textOf(column, row))
  if (column.formatter && /[<&]/.test(text)) showMarkup(cell, text)
  else cell.textContent = text
}

export function textOf(column: GridColumn, row: Row): string {
  const value = valueIn(column, row)
  return column.formatter ? column.formatter(value, column.first) : String(value ?? '')
}

export function valueIn({ field, get }: GridColumn, row: Row): unknown {
  return get ? get(row) : row[field]
}

const [narrowest, widest, padding] = [64, 280, 36]

/** As wide as a column's title and its first texts, written in that font. */
export function fittingWidth(column: GridColumn, rows: Row[], font: string): number {
  const pen = (canvas ??= document.createElement('canvas').getContext('2d')!)
  pen.font = font
  const texts = rows.map((row) => textOf(column, row).replace(/<[^>]*>/g, ''))
  const lengths = [column.label, ...texts].map((text) => pen.measureText(text).width)
  return Math.round(Math.max(narrowest, Math.min(widest, Math.max(...lengths) + padding)))
}

let canvas: CanvasRenderingContext2D | undefined
