import Extent from '../geometry/Extent'
import ScreenPoint from '../geometry/ScreenPoint'
import type SpatialReference from '../SpatialReference'

/** A map's view: the coordinates of its center, and the map units per pixel. */
export interface ViewState {
  readonly x: number
  readonly y: number
  readonly resolution: number
}

export interface Size {
  readonly width: number
  readonly height: number
}

/** How far panels reach into the map from each of its edges, in pixels. */
export interface Cover {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

/** A part of the map, in its pixels. */
export type Box = Cover

export const noCover: Cover = { left: 0, top: 0, right: 0, bottom: 0 }

export function uncoveredSize({ width, height }: Size, { left, top, right, bottom }: Cover): Size {
  return { width: width - left - right, height: height - top - bottom }
}

/** Shifts a view so that its center appears in the middle of the uncovered part of the map. */
export function addCoverOffset(
  { left, top, right, bottom }: Cover,
  { x, y, resolution }: ViewState,
): ViewState {
  return { x: x + ((right - left) / 2) * resolution, y: y + ((top - bottom) / 2) * resolution, resolution }
}

/** The inverse of `addCoverOffset`: centers a view on what it shows in the middle of the uncovered part. */
export function removeCoverOffset(
  { left, top, right, bottom }: Cover,
  { x, y, resolution }: ViewState,
): ViewState {
  return { x: x - ((right - left) / 2) * resolution, y: y - ((top - bottom) / 2) * resolution, resolution }
}

/** A view that the user or code has set, with the map's size and what covered it at the time. */
export interface ViewSnapshot {
  readonly viewState: ViewState
  readonly size: Size
  readonly cover: Cover
}

/**
 * The map makes room for a panel only if its center has to shift by more than this part of its width or height. It
 * always does if its own size has changed by as much, as when a phone is rotated.
 */
const minShift = 1 / 6

/** The view that shows the same place at another map size and beside other panels. */
export function adjustView(
  { viewState, size, cover }: ViewSnapshot,
  { width, height }: Size,
  currentCover: Cover,
): ViewState {
  const { resolution } = viewState
  const center = addCoverOffset(currentCover, removeCoverOffset(cover, viewState))
  const shiftIfFar = (from: number, to: number, oldLength: number, length: number) =>
    Math.max(Math.abs(to - from) / resolution, Math.abs(length - oldLength)) > minShift * length ? to : from
  return {
    x: shiftIfFar(viewState.x, center.x, size.width, width),
    y: shiftIfFar(viewState.y, center.y, size.height, height),
    resolution,
  }
}

export function isInView(viewState: ViewState, size: Size, point: { x: number; y: number }): boolean {
  const { x, y } = toPixel(viewState, size, point)
  return x >= 0 && y >= 0 && x <= size.width && y <= size.height
}

export function toExtent(
  { x, y, resolution }: ViewState,
  { width, height }: Size,
  reference: SpatialReference,
): Extent {
  const dx = (width * resolution) / 2
  const dy = (height * resolution) / 2
  return new Extent(x - dx, y - dy, x + dx, y + dy, reference)
}

export function toPixel(
  { x, y, resolution }: ViewState,
  { width, height }: Size,
  point: { x: number; y: number },
) {
  return { x: width / 2 + (point.x - x) / resolution, y: height / 2 - (point.y - y) / resolution }
}

export function toCoordinate(
  { x, y, resolution }: ViewState,
  { width, height }: Size,
  pixel: { x: number; y: number },
) {
  return { x: x + (pixel.x - width / 2) * resolution, y: y - (pixel.y - height / 2) * resolution }
}

/** The view at another resolution that still shows the same place at `pixel`. */
export function zoomAround(
  viewState: ViewState,
  size: Size,
  pixel: { x: number; y: number },
  resolution: number,
): ViewState {
  const anchor = toCoordinate(viewState, size, pixel)
  return {
    x: anchor.x - (pixel.x - size.width / 2) * resolution,
    y: anchor.y + (pixel.y - size.height / 2) * resolution,
    resolution,
  }
}

/** The pixel that shows the same place in both views, or the center if their resolutions are equal. */
export function fixedPoint(from: ViewState, to: ViewState, size: Size): ScreenPoint {
  const difference = from.resolution - to.resolution
  if (Math.abs(difference) < 1e-12 * from.resolution) return new ScreenPoint(size.width / 2, size.height / 2)
  return new ScreenPoint(
    size.width / 2 + (to.x - from.x) / difference,
    size.height / 2 - (to.y - from.y) / difference,
  )
}

/** Interpolates between two views. What is under their `fixedPoint` stays there. */
export function interpolate(from: ViewState, to: ViewState, progress: number): ViewState {
  if (progress >= 1) return to
  const resolution = from.resolution * (to.resolution / from.resolution) ** progress
  const difference = to.resolution - from.resolution
  const fraction =
    Math.abs(difference) < 1e-9 * from.resolution ? progress : (resolution - from.resolution) / difference
  return { x: from.x + (to.x - from.x) * fraction, y: from.y + (to.y - from.y) * fraction, resolution }
}

export function isSameView(a: ViewState, b: ViewState): boolean {
  // Ignore differences of up to a hundredth of a pixel.
  const tolerance = 0.01 * Math.min(a.resolution, b.resolution)
  return (
    Math.abs(a.x - b.x) <= tolerance &&
    Math.abs(a.y - b.y) <= tolerance &&
    Math.abs(a.resolution / b.resolution - 1) < 1e-7
  )
}
