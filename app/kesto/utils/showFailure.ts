import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'

/** Shows an error in the element, with a button to try again. Without a text, it hides the element. */
export default function showFailure(
  node: HTMLElement,
  text = '',
  tryAgain?: () => void,
  textContent = loadingTexts.tryAgain,
): void {
  node.hidden = !text
  node.classList.toggle('kesto-state-error-text', !!text)
  node.textContent = text
  if (!text || !tryAgain) return
  node.append(' ', make('button', '', { type: 'button', textContent, onclick: tryAgain }))
}
