import getAnalysisTexts from './texts'

const labels = [
  ...(['oneLabel', 'twoLabel', 'threeLabel', 'fourLabel', 'fiveLabel'] as const),
  ...(['sixLabel', 'sevenLabel', 'eightLabel', 'nineLabel'] as const),
]

export function _getNumberLabel(index: number): string {
  const label = labels[index]
  return label ? getAnalysisTexts()[label] : ''
}

/** Numbers the steps of a form in the order in which they are read. */
export function getStepNumber(element: HTMLElement): void {
  for (const [index, node] of element.querySelectorAll('.corvaneAnalysisNumberLabel').entries())
    node.textContent = _getNumberLabel(index)
}
