import type Color from '../../Color'
import type MapSymbol from '../../symbols/MapSymbol'
import type SimpleLineSymbol from '../../symbols/SimpleLineSymbol'

/** Whether a color is too light to be visible on white. */
export function isPale({ r, g, b }: Pick<Color, 'r' | 'g' | 'b'>): boolean {
  return Math.min(r, g, b) >= 240
}

/** Whether a symbol would be invisible on white. `color` replaces the symbol's own. */
export function isPaleSymbol(symbol: MapSymbol, color?: Color | null): boolean {
  const { outline } = symbol as { outline?: SimpleLineSymbol | null }
  const colors = [color ?? symbol.color, outline?.color].filter((part) => !!part?.a) as Color[]
  return colors.length > 0 && colors.every(isPale)
}

/** Whether images are pale, by URL. A legend is rebuilt often, always with the same images. */
const cache = new Map<string, boolean>()

/** Adds a darker background to an image that would be invisible on white, such as a white street. */
export function addBackgroundIfPale(image: HTMLImageElement): void {
  const { src, classList } = image
  const updateClass = () => classList.toggle('corvaneLegendPale', cache.get(src))
  if (cache.has(src)) updateClass()
  else
    image.addEventListener('load', () => {
      const colors = readColors(image)
      cache.set(src, colors.length > 0 && colors.every(isPale))
      updateClass()
    })
}

/** The colors of all visible pixels, or black if the image's server doesn't let the page read them. */
function readColors(image: HTMLImageElement): Pick<Color, 'r' | 'g' | 'b'>[] {
  const { naturalWidth: width, naturalHeight: height } = image
  const context = new OffscreenCanvas(width || 1, height || 1).getContext('2d', { willReadFrequently: true })!
  context.drawImage(image, 0, 0)
  try {
    const { data } = context.getImageData(0, 0, context.canvas.width, context.canvas.height)
    const pixels = Array.from({ length: data.length / 4 }, (_, index) =>
      data.subarray(4 * index, 4 * index + 4),
    )
    return pixels.filter(([, , , alpha]) => alpha! > 40).map(([r, g, b]) => ({ r: r!, g: g!, b: b! }))
  } catch {
    return [{ r: 0, g: 0, b: 0 }]
  }
}
