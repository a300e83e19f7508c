/** Treats a double click as one click. Its second half must not activate the controller instead of the panel. */
export default function onPress(button: HTMLElement, action: () => void): void {
  button.addEventListener('click', (event) => {
    if (event.detail > 1) event.stopPropagation()
    else action()
  })
}
