/** Treats a double click as one click. The second click must not activate the controller instead of the panel. */
export default function onPress(button: HTMLElement, action: () => void): void {
  button.addEventListener('click', (event) => {
    if (event.detail > 1) event.stopPropagation()
    else action()
  })
}
