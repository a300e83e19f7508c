/** Names a button that shows a picture alone, such as "close", in the words that all panels use. */
export default function nameButton(button: HTMLElement, key: keyof typeof kestoNls.panel): void {
  button.title = button.ariaLabel = kestoNls.panel[key]
}
