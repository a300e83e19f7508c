/** Makes a button look disabled, also for screen readers. It keeps the focus, and its owner has to ignore clicks. */
export default function setAriaDisabled(button: HTMLElement, isDisabled: boolean): void {
  button.classList.toggle('kesto-state-disabled', isDisabled)
  button.ariaDisabled = String(isDisabled)
}
