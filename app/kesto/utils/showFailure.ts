import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'

/** Says in an element of its own what failed, with a way to try again. Without a text nothing is said any more. */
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
