import type texts from './nls/strings.json'

/** Shows a state as an icon, and as a word for screen readers. */
export default function showState(
  node: HTMLElement,
  state: keyof typeof texts.states,
  { states }: typeof texts,
): void {
  node.className = `status ${state}`
  node.role = 'img'
  node.ariaLabel = states[state]
}
