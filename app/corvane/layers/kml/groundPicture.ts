import ImageLayer from 'ol/layer/Image'
import ImageStatic from 'ol/source/ImageStatic'
import type { Position } from '../../geometry/Geometry'
import { ownClassName } from '../layer'
import { fetchPicture, noPicture } from '../pictures'
import type { KMLOverlay } from './document'

/** The longest side, in pixels, that every browser can draw. */
const longest = 4096

/** An image on the ground. If it is rotated or distorted, it's drawn that way into its bounding box. */
export default function groundPicture(
  { href, opacity, box: { xmin, ymin, xmax, ymax }, corners }: KMLOverlay,
  onError: (error: Error) => void,
): ImageLayer<ImageStatic> {
  const place = ([x, y]: Position): Position => [(x! - xmin) / (xmax - xmin), (ymax - y!) / (ymax - ymin)]
  const source = new ImageStatic({
    url: href,
    imageExtent: [xmin, ymin, xmax, ymax],
    projection: 'EPSG:4326',
    ...(corners && {
      imageLoadFunction: async (image) => {
        try {
          const picture = await fetchPicture(href, AbortSignal.timeout(60_000))
          ;(image.getImage() as HTMLImageElement).src = bent(picture, corners.map(place)).toDataURL()
        } catch (error) {
          onError(error as Error)
        }
      },
    }),
  })
  source.on('imageloaderror', () => onError(new Error(noPicture)))
  return new ImageLayer({ className: ownClassName(), opacity, source })
}

type Six = [number, number, number, number, number, number]

/** Distorts an image. `corners` are fractions of the new image's sides, counterclockwise from the lower left. */
function bent(picture: HTMLImageElement | ImageBitmap, corners: Position[]): HTMLCanvasElement {
  const { width, height } = picture
  const size = Math.min(longest, Math.ceil(Math.hypot(width, height)))
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = size
  const context = canvas.getContext('2d')!
  const [a, b, c, d] = corners.map(([x, y]) => [x! * size, y! * size]) as [
    Position,
    Position,
    Position,
    Position,
  ]
  /**
   * Draws the image inside an outline, with its upper left corner at `start`, its upper right one at `right`, and its
   * lower left one at `down`.
   */
  const draw = (outline: Position[], start: Position, right: Position, down: Position) => {
    const path = new Path2D()
    for (const [x, y] of outline) path.lineTo(x!, y!)
    context.save()
    context.clip(path)
    const [x, y, rx, ry, dx, dy] = [start, right, down].flat() as Six
    context.setTransform((rx - x) / width, (ry - y) / width, (dx - x) / height, (dy - y) / height, x, y)
    context.drawImage(picture, 0, 0)
    context.restore()
  }
  // Draw two triangles. The first one extends below the second, so that no seam is visible.
  const opposite = (one: Position, corner: Position, other: Position): Position => [
    one[0]! + other[0]! - corner[0]!,
    one[1]! + other[1]! - corner[1]!,
  ]
  draw([a, b, c, d], opposite(a, b, c), c, a)
  draw([a, c, d], d, c, a)
  return canvas
}
