const noOperator = String.raw`[^\s.,;:%&|!<>=^*/+\-]`
/** A number, alone or followed by something that can't follow it in a formula: "-12 °C", "+49 40 123". */
const quantity = String.raw`\s*[.,]?\d([\d.,]*\d)?(e[+-]?\d+)?(\s*%)?(\s*$|(?!\d|e[+-]?\d)${noOperator}|\s+${noOperator})`

/**
 * Matches text that a spreadsheet would run as a formula when it opens a table. A stranger's formula could send the
 * other cells to a server, so such text is saved with an apostrophe in front. Text that already has one is included, so
 * that each text can be restored as it was.
 */
export const formula = new RegExp(
  String.raw`^'*\s*([=@＝＠]|[+\-＋－](?!${quantity}))(?=.*[\p{L}\p{N}])`,
  'isu',
)

/** A table's cell without the apostrophe that was added in front of a formula. */
export function withoutGuard(cell: string): string {
  return cell.startsWith("'") && formula.test(cell) ? cell.slice(1) : cell
}
