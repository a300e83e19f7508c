import ImageLayer from 'ol/layer/Image'
import ImageStatic from 'ol/source/ImageStatic'
import type { Position } from '../../geometry/Geometry'
import { fetchImage, noImage } from '../images'
import { createClassName } from '../layer'
import type { KMLOverlay } from './document'

/** The longest side, in pixels, that every browser can draw. */
const maxSide = 4096

/** An image on the ground. If it is rotated or distorted, it's drawn that way into its bounding box. */
export default function createOverlayLayer(
  { href, opacity, box: { xmin, ymin, xmax, ymax }, corners }: KMLOverlay,
  onError: (error: Error) => void,
): ImageLayer<ImageStatic> {
  const toFraction = ([x, y]: Position): Position => [
    (x! - xmin) / (xmax - xmin),
    (ymax - y!) / (ymax - ymin),
  ]
  const source = new ImageStatic({
    url: href,
    imageExtent: [xmin, ymin, xmax, ymax],
    projection: 'EPSG:4326',
    ...(corners && {
      imageLoadFunction: async (image) => {
        try {
          const bitmap = await fetchImage(href, AbortSignal.timeout(60_000))
          ;(image.getImage() as HTMLImageElement).src = distort(bitmap, corners.map(toFraction)).toDataURL()
        } catch (error) {
          onError(error as Error)
        }
      },
    }),
  })
  source.on('imageloaderror', () => onError(new Error(noImage)))
  return new ImageLayer({ className: createClassName(), opacity, source })
}

type SixNumbers = [number, number, number, number, number, number]

/** Distorts an image. `corners` are fractions of the new image's sides, counterclockwise from the lower left. */
function distort(image: HTMLImageElement | ImageBitmap, corners: Position[]): HTMLCanvasElement {
  const { width, height } = image
  const size = Math.min(maxSide, Math.ceil(Math.hypot(width, height)))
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
    const [x, y, rx, ry, dx, dy] = [start, right, down].flat() as SixNumbers
    context.setTransform((rx - x) / width, (ry - y) / width, (dx - x) / height, (dy - y) / height, x, y)
    context.drawImage(image, 0, 0)
    context.restore()
  }
  // Draw two triangles. The first one extends below the second, so that no seam is visible.
  const getOppositeCorner = (previous: Position, corner: Position, next: Position): Position => [
    previous[0]! + next[0]! - corner[0]!,
    previous[1]! + next[1]! - corner[1]!,
  ]
  draw([a, b, c, d], getOppositeCorner(a, b, c), c, a)
  draw([a, c, d], d, c, a)
  return canvas
}
