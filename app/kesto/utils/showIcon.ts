const plain = 'kesto/images/group_icon.png'

/** Shows the icon of a widget or group; a plain one stands in for a picture that is missing or doesn't come. */
export default function showIcon(image: HTMLImageElement, icon = ''): HTMLImageElement {
  image.onerror = () => {
    image.onerror = null
    image.src = plain
  }
  image.src = icon || plain
  return image
}
