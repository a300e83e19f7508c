import { withoutGuard } from 'rules/texts/formula'

/** The separator that splits a file's heading into the most columns. If several do, the first of them. */
export function detectSeparator(text: string, separators: string[]): string {
  const heading = /[^\r\n]+/.exec(text)?.[0] ?? ''
  const countColumns = (separator: string) => heading.split(separator).length
  return separators.reduce((best, other) => (countColumns(other) > countColumns(best) ? other : best))
}

/** A quotation mark that opens a cell and is never closed. */
export class UnclosedQuoteError extends Error {
  constructor(readonly row: number) {
    super(`A quotation mark in row ${row} is never closed.`)
  }
}

/**
 * Reads the rows of separated values, the heading first, without empty lines. Cells are trimmed and lose their quotes.
 * Quoted cells may contain separators, line breaks, and doubled quotation marks. Unless `isStrict`, the marks don't
 * have to be doubled.
 */
export default function readRows(text: string, separator: string, isStrict = false): string[][] {
  const separatorPattern = separator.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&')
  const opening = new RegExp(`(?:(?!${separatorPattern})[^\\S\\r\\n])*"`, 'y')
  const closing = new RegExp(`("+)[^\\S\\r\\n]*?(?=${separatorPattern}|[\\r\\n]|$)`, 'g')
  const end = new RegExp(`${separatorPattern}|\\r\\n?|\\n|$`, 'g')
  const rows: string[][] = []
  let row: string[] = []
  let position = 0
  while (position < text.length || row.length) {
    let quoted: string | undefined
    opening.lastIndex = end.lastIndex = position
    if (opening.test(text)) {
      closing.lastIndex = opening.lastIndex
      let marks = closing.exec(text)
      // An even number of quotation marks belongs to the cell's text.
      while (marks && marks[1]!.length % 2 === 0) marks = closing.exec(text)
      const cell = marks && text.slice(opening.lastIndex, marks.index + marks[1]!.length - 1)
      if (cell == null || isUnclosed(cell, isStrict)) throw new UnclosedQuoteError(rows.length + 1)
      quoted = cell.replaceAll('""', '"')
      end.lastIndex = closing.lastIndex
    }
    const boundary = end.exec(text)!
    row.push(withoutGuard(quoted ?? text.slice(position, boundary.index).trim()))
    position = boundary.index + boundary[0].length
    if (boundary[0] === separator) continue
    if (row.length > 1 || row[0]) rows.push(row)
    row = []
  }
  return rows
}

function isUnclosed(cell: string, isStrict: boolean): boolean {
  if (!cell.includes('"')) return false
  if (isStrict) return cell.replaceAll('""', '').includes('"')
  // A line break after a closing quotation mark means that the following rows were read into this cell.
  return cell.split('"').some((piece, index) => index % 2 && /[\r\n]/.test(piece))
}
