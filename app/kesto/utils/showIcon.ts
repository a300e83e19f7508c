import Retry from 'corvane/layers/Retry'

const defaultIcon = 'kesto/images/group_icon.png'

/** Shows the icon of a widget or group, or a plain one if the image is missing or doesn't load. */
export default function showIcon(
  image: HTMLImageElement,
  icon = '',
  fallback = defaultIcon,
): HTMLImageElement {
  // If the plain icon doesn't load either, the connection is down: try both again later.
  const retryLater = () => retry.schedule()
  const show = () => {
    image.onerror = () => {
      image.onerror = retryLater
      image.src = fallback
    }
    image.src = icon || fallback
  }
  // By then, the image may be gone or show something else.
  const retry = new Retry(() => image.isConnected && image.onerror === retryLater && show())
  show()
  return image
}
