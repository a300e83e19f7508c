/**
 * Whether a click is the second of a double click. If the first one removed a row, the second would hit the next row.
 */
export default function isSecondClick({ detail }: MouseEvent): boolean {
  return detail === 2
}
