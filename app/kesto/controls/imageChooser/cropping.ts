import make from 'toolkit/make'

export interface Size {
  w: number
  h: number
}

/** The part of the displayed image that is in the crop window. */
export interface CropBox extends Size {
  l: number
  t: number
}

/** Halves a range until the function's value is close enough to the target. The function must be increasing. */
export function _findProperlyValue(
  low: number,
  high: number,
  target: number,
  compute: (value: number) => number,
  tolerance = 1,
): number {
  const adjustedTarget = target - tolerance < 0 || target + tolerance < 0 ? tolerance : target
  let [start, end] = [low, high]
  let middle = (start + end) / 2
  // This is enough for any range of pixels, and ends the search if the target can't be reached.
  for (let step = 0; step < 60 && Math.abs(compute(middle) - adjustedTarget) > tolerance; step++) {
    if (compute(middle) > adjustedTarget) end = middle
    else start = middle
    middle = (start + end) / 2
  }
  return middle
}

/** The largest window with this ratio that fits the space, a few pixels smaller if its longer side is the limit. */
export function fitCropWindow({ w, h }: Size, ratio: number): Size {
  if (ratio >= 1) {
    const height = h * ratio <= w ? h : _findProperlyValue(0, h, w - 5, (x) => x * ratio)
    return { w: height * ratio, h: height }
  }
  const width = w / ratio <= h ? w : _findProperlyValue(0, w, h - 5, (x) => x / ratio)
  return { w: width, h: width / ratio }
}

/** The smallest size at which an image covers the window. */
export function coverSize(image: Size, { w, h }: Size): Size {
  const ratio = image.w / image.h
  if (ratio >= 1) {
    // The search can end a pixel short, which would leave a gap.
    const height =
      h * ratio >= w
        ? h
        : Math.max(
            w / ratio,
            _findProperlyValue(0, w, w, (x) => x * ratio),
          )
    return { w: height * ratio, h: height }
  }
  const width =
    w / ratio >= h
      ? w
      : Math.max(
          h * ratio,
          _findProperlyValue(0, h, h, (x) => x / ratio),
        )
  return { w: width, h: width / ratio }
}

/** The position of an image's edge after zooming around the center of the window. */
export function offsetAfterZoom(
  offset: number,
  windowSize: number,
  previousSize: number,
  newSize: number,
): number {
  const newOffset = offset - (Math.abs(offset) + windowSize / 2) * (newSize / previousSize - 1)
  if (newSize >= previousSize) return newOffset
  // When zooming out, keep the window covered.
  return Math.min(0, Math.max(windowSize - newSize, newOffset))
}

/** Crops the original image, scales the part to a size, and returns it as a data URL. */
export function cropToDataUrl(
  image: HTMLImageElement,
  displayedSize: Size,
  crop: CropBox,
  { w, h }: Size,
  type: string,
): string {
  const { naturalWidth, naturalHeight } = image
  const scale = naturalWidth / displayedSize.w
  const width = Math.min(crop.w * scale, naturalWidth)
  const height = Math.min(crop.h * scale, naturalHeight)
  const left = Math.max(0, Math.min(crop.l * scale, naturalWidth - width))
  const top = Math.max(0, Math.min(crop.t * scale, naturalHeight - height))
  const canvas = make('canvas', '', { width: w, height: h })
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'high'
  context.drawImage(image, left, top, width, height, 0, 0, w, h)
  return canvas.toDataURL(type, 0.92)
}
