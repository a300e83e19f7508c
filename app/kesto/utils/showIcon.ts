import Retry from 'corvane/layers/Retry'

const plain = 'kesto/images/group_icon.png'

/** Shows the icon of a widget or group, or a plain one if the image is missing or doesn't load. */
export default function showIcon(image: HTMLImageElement, icon = '', standIn = plain): HTMLImageElement {
  // If the plain icon doesn't load either, the connection is down: try both again later.
  const wait = () => retry.schedule()
  const show = () => {
    image.onerror = () => {
      image.onerror = wait
      image.src = standIn
    }
    image.src = icon || standIn
  }
  // By then, the image may be gone or show something else.
  const retry = new Retry(() => image.isConnected && image.onerror === wait && show())
  show()
  return image
}
