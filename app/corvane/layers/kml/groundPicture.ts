import ImageLayer from 'ol/layer/Image'
import ImageStatic from 'ol/source/ImageStatic'
import type { Position } from '../../geometry/Geometry'
import { ownClassName } from '../layer'
import { fetchPicture, noPicture } from '../pictures'
import type { KMLOverlay } from './document'

/** Pixels of a side that every browser can draw. */
const longest = 4096

/** A picture on the ground; one that is turned or bent is drawn so into the box around it. */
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

/** `corners` are parts of the new picture's sides, from the lower left against the clock. */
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
  /** By the corner where the picture's upper left would lie, and what its upper and its left side point to. */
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
  // Two triangles; the first one reaches below the other, so that no seam shows.
  const opposite = (one: Position, corner: Position, other: Position): Position => [
    one[0]! + other[0]! - corner[0]!,
    one[1]! + other[1]! - corner[1]!,
  ]
  draw([a, b, c, d], opposite(a, b, c), c, a)
  draw([a, c, d], d, c, a)
  return canvas
}
