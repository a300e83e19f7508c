import type texts from './nls/strings.json'

/** A sign for how far something is, for screen readers a word. */
export default function showState(
  node: HTMLElement,
  state: keyof typeof texts.states,
  { states }: typeof texts,
): void {
  node.className = `status ${state}`
  node.role = 'img'
  node.ariaLabel = states[state]
}
