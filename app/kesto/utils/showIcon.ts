import Retry from 'corvane/layers/Retry'

const plain = 'kesto/images/group_icon.png'

/** Shows the icon of a widget or group; a plain one stands in for a picture that is missing or doesn't come. */
export default function showIcon(image: HTMLImageElement, icon = '', standIn = plain): HTMLImageElement {
  // Where not even that comes, the line is broken, and both are asked for again.
  const wait = () => retry.schedule()
  const show = () => {
    image.onerror = () => {
      image.onerror = wait
      image.src = standIn
    }
    image.src = icon || standIn
  }
  // By then it may be gone, or show something else.
  const retry = new Retry(() => image.isConnected && image.onerror === wait && show())
  show()
  return image
}
