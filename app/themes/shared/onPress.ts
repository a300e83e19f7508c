/** A double click is meant as one; its second half mustn't make the controller active in the panel's place. */
export default function onPress(button: HTMLElement, action: () => void): void {
  button.addEventListener('click', (event) => {
    if (event.detail > 1) event.stopPropagation()
    else action()
  })
}
