import make from 'toolkit/make'

/** The room for a label in the widget's columns, in pixels. */
const maxWidth = 220

export default function fitsColumn(label: string): boolean {
  const node = make('span', 'visDivLength', { id: 'SA_VisDiv', textContent: label })
  document.body.append(node)
  const { width } = node.getBoundingClientRect()
  node.remove()
  return width < maxWidth
}
