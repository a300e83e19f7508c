import openImage from '../../formats/openImage'
import ServiceFault from '../../ServiceFault'
import type { PrepareLayer } from './Printable'

/** An image of what only the page can draw, and the part of the map that it covers. */
const sentImage: PrepareLayer = async ({ type, imageData, extent }, { view }) => {
  if (type !== 'image' || !imageData || !extent) return
  const image = await openImage(Buffer.from(imageData, 'base64'))
  if (!image) throw new ServiceFault(400, 'Its image can’t be read.')
  const pixelSize = (view.box[2] - view.box[0]) / view.width
  const [left, top] = [(extent.xmin - view.box[0]) / pixelSize, (view.box[3] - extent.ymax) / pixelSize]
  const [width, height] = [(extent.xmax - extent.xmin) / pixelSize, (extent.ymax - extent.ymin) / pixelSize]
  return { paint: (context) => context.drawImage(image, left, top, width, height) }
}
export default sentImage
