const plain = 'kesto/images/group_icon.png'

/** Shows the icon of a widget or group; a plain one stands in for a picture that is missing or doesn't come. */
export default function showIcon(image: HTMLImageElement, icon = '', standIn = plain): HTMLImageElement {
  image.onerror = () => {
    image.onerror = null
    image.src = standIn
  }
  image.src = icon || standIn
  return image
}
