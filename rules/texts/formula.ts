const noOperator = String.raw`[^\s.,;:%&|!<>=^*/+\-]`
/** A number, alone or with more behind it than any formula has there: "-12 °C", "+49 40 123". */
const measure = String.raw`\s*[.,]?\d([\d.,]*\d)?(e[+-]?\d+)?(\s*%)?(\s*$|(?!\d|e[+-]?\d)${noOperator}|\s+${noOperator})`

/**
 * Texts that a spreadsheet would work out when it opens a table: a stranger's could send the other cells away. An
 * apostrophe in front keeps it from that. Such texts with apostrophes count, too, so that each comes back as it was.
 */
export const formula = new RegExp(
  String.raw`^'*\s*([=@＝＠]|[+\-＋－](?!${measure}))(?=.*[\p{L}\p{N}])`,
  'isu',
)

/** A table's cell without the apostrophe that was put in front of a formula. */
export function withoutGuard(cell: string): string {
  return cell.startsWith("'") && formula.test(cell) ? cell.slice(1) : cell
}
