/** Only the look and its name for screen readers: the button keeps the focus, and its owner sees that it does nothing. */
export default function showDisabled(button: HTMLElement, isDisabled: boolean): void {
  button.classList.toggle('kesto-state-disabled', isDisabled)
  button.ariaDisabled = String(isDisabled)
}
