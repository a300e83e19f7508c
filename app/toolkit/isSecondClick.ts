/** Of a double click on what removes its row, the second one would meet the next row, which has moved up. */
export default function isSecondClick({ detail }: MouseEvent): boolean {
  return detail === 2
}
