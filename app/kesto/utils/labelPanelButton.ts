/** Labels an icon button, such as "close", with the text that all panels use. */
export default function labelPanelButton(button: HTMLElement, key: keyof typeof kestoNls.panel): void {
  button.title = button.ariaLabel = kestoNls.panel[key]
}
