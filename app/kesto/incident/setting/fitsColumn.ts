import make from 'toolkit/make'

/** Pixels that a column of the widget has for a label. */
const room = 220

export default function fitsColumn(label: string): boolean {
  const node = make('span', 'visDivLength', { id: 'SA_VisDiv', textContent: label })
  document.body.append(node)
  const { width } = node.getBoundingClientRect()
  node.remove()
  return width < room
}
