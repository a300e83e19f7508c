import { isInScale, pixelsPerMeter } from '../geometry/scaleUtils'

/** One step of a tile scheme. */
export interface LevelOfDetail {
  level: number
  /** Map units per pixel. */
  resolution: number
  /** The scale's denominator. */
  scale: number
  /** The level's name in tile URLs, if it isn't the number. */
  levelValue?: string
}

export interface ScaleLimits {
  /** The limit for zooming out, as the scale's denominator. */
  minScale?: number
  maxScale?: number
  minZoom?: number
  maxZoom?: number
}

/**
 * The limit for zooming out if there are no levels and no `minScale`. It is enough for a small overview map of the
 * whole world, and each step beyond would request twice as many images.
 */
const defaultMinScale = 5e9

/** The scales that a map can have: those of its tile scheme, or any if there is none. */
export default class Scales {
  readonly levels: LevelOfDetail[]
  readonly #scalePerResolution: number
  readonly #maxResolution: number
  readonly #minResolution: number

  constructor(metersPerUnit: number, levels: LevelOfDetail[] = [], limits: ScaleLimits = {}) {
    const { minScale, maxScale, minZoom, maxZoom } = limits
    const first = levels[0]
    // Use the scheme's own ratio, so that the scales come out exactly as it lists them.
    this.#scalePerResolution = first ? first.scale / first.resolution : metersPerUnit * pixelsPerMeter
    const allowedLevels = levels
      .filter(
        ({ level, scale }) =>
          (minZoom == null || minZoom < 0 || level >= minZoom) &&
          (maxZoom == null || maxZoom < 0 || level <= maxZoom) &&
          isInScale(scale, limits),
      )
      .sort((a, b) => b.resolution - a.resolution)
    this.levels = allowedLevels.length ? allowedLevels : levels
    this.#maxResolution = this.levels[0]?.resolution ?? this.resolutionOf(minScale || defaultMinScale)
    this.#minResolution = this.levels.at(-1)?.resolution ?? (maxScale ? this.resolutionOf(maxScale) : 0)
  }

  /** For a level, exactly the scale in the tile scheme: it may be the very limit up to which a layer is visible. */
  scaleOf(resolution: number): number {
    const level = this.levelOf(resolution)
    if (level && distance(level.resolution, resolution) < 1e-7) return level.scale
    return resolution * this.#scalePerResolution
  }

  resolutionOf(scale: number): number {
    return scale / this.#scalePerResolution
  }

  /** The level closest to a resolution; null on a map without levels. */
  levelOf(resolution: number): LevelOfDetail | null {
    let nearest: LevelOfDetail | null = null
    for (const level of this.levels) {
      if (!nearest || distance(level.resolution, resolution) < distance(nearest.resolution, resolution))
        nearest = level
    }
    return nearest
  }

  /** The nearest resolution that the map can have. */
  snap(resolution: number): number {
    return this.levelOf(resolution)?.resolution ?? this.clamp(resolution)
  }

  /** Clamps a resolution to the limits without snapping to a level, for a map that is moving. */
  clamp(resolution: number): number {
    return Math.min(this.#maxResolution, Math.max(this.#minResolution, resolution))
  }

  /** The finest allowed resolution that isn't finer than the one given. */
  snapOut(resolution: number): number {
    if (!this.levels.length) return this.clamp(resolution)
    // Saved extents are often rounded, but should still give the level that they were saved at.
    const fitting = this.levels.filter((level) => level.resolution >= resolution * 0.99)
    return (fitting.at(-1) ?? this.levels[0]!).resolution
  }

  /** The resolution `steps` levels closer. Without levels, each step halves the resolution. */
  step(resolution: number, steps: number): number {
    const { levels } = this
    if (!levels.length) return this.clamp(resolution / 2 ** steps)
    const index = levels.indexOf(this.levelOf(resolution)!)
    return levels[Math.min(levels.length - 1, Math.max(0, index + Math.round(steps)))]!.resolution
  }
}

function distance(a: number, b: number): number {
  return Math.abs(Math.log(a / b))
}
