import { isInScale, pixelsPerMetre } from '../geometry/scaleUtils'

/** One step of a tile scheme. */
export interface LevelOfDetail {
  level: number
  /** Map units of one pixel. */
  resolution: number
  /** The scale's denominator. */
  scale: number
  /** What the level is called in a server's addresses, where that isn't its number. */
  levelValue?: string
}

export interface ScaleLimits {
  /** The farthest out, as a denominator. */
  minScale?: number
  maxScale?: number
  minZoom?: number
  maxZoom?: number
}

/**
 * Where nothing else ends the scales: a small overview of the whole world needs no more, and each step beyond asks for
 * twice as many pictures of it.
 */
const farthest = 5e9

/** The scales that a map can stand at: those of its tile scheme, or any without one. */
export default class Scales {
  readonly levels: LevelOfDetail[]
  readonly #scalePerResolution: number
  readonly #coarsest: number
  readonly #finest: number

  constructor(metresPerUnit: number, levels: LevelOfDetail[] = [], limits: ScaleLimits = {}) {
    const { minScale, maxScale, minZoom, maxZoom } = limits
    const first = levels[0]
    // The scheme's own figures hold, so that its scales come out as they are written in it.
    this.#scalePerResolution = first ? first.scale / first.resolution : metresPerUnit * pixelsPerMetre
    const within = levels
      .filter(
        ({ level, scale }) =>
          (minZoom == null || minZoom < 0 || level >= minZoom) &&
          (maxZoom == null || maxZoom < 0 || level <= maxZoom) &&
          isInScale(scale, limits),
      )
      .sort((a, b) => b.resolution - a.resolution)
    this.levels = within.length ? within : levels
    this.#coarsest = this.levels[0]?.resolution ?? this.resolutionOf(minScale || farthest)
    this.#finest = this.levels.at(-1)?.resolution ?? (maxScale ? this.resolutionOf(maxScale) : 0)
  }

  /** That of a level comes out as the scheme has it: layers are shown up to exactly there. */
  scaleOf(resolution: number): number {
    const level = this.levelOf(resolution)
    if (level && distance(level.resolution, resolution) < 1e-7) return level.scale
    return resolution * this.#scalePerResolution
  }

  resolutionOf(scale: number): number {
    return scale / this.#scalePerResolution
  }

  /** The level that a resolution belongs to, none on a map without levels. */
  levelOf(resolution: number): LevelOfDetail | null {
    let nearest: LevelOfDetail | null = null
    for (const level of this.levels) {
      if (!nearest || distance(level.resolution, resolution) < distance(nearest.resolution, resolution))
        nearest = level
    }
    return nearest
  }

  /** The nearest resolution that the map may stand at. */
  snap(resolution: number): number {
    return this.levelOf(resolution)?.resolution ?? this.hold(resolution)
  }

  /** Between the coarsest and the finest, at any step: while the map is on its way. */
  hold(resolution: number): number {
    return Math.min(this.#coarsest, Math.max(this.#finest, resolution))
  }

  /** The finest allowed resolution that isn't finer than the one given. */
  snapOut(resolution: number): number {
    if (!this.levels.length) return this.hold(resolution)
    // The extent of a view is often kept with rounded numbers, and is that very view all the same.
    const fitting = this.levels.filter((level) => level.resolution >= resolution * 0.99)
    return (fitting.at(-1) ?? this.levels[0]!).resolution
  }

  /** `steps` levels further in; without levels each step halves the resolution. */
  step(resolution: number, steps: number): number {
    const { levels } = this
    if (!levels.length) return this.hold(resolution / 2 ** steps)
    const index = levels.indexOf(this.levelOf(resolution)!)
    return levels[Math.min(levels.length - 1, Math.max(0, index + Math.round(steps)))]!.resolution
  }
}

function distance(a: number, b: number): number {
  return Math.abs(Math.log(a / b))
}
