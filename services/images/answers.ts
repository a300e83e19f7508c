import ServiceFault from '../ServiceFault'
import type Block from './Block'
import { converted, isPixelType } from './Block'
import type Frame from './Frame'
import encodeLerc from './formats/lerc'
import encodePicture from './formats/picture'
import encodeRaw from './formats/raw'
import applyRule from './functions/applyRule'
import { grey, type Look, type Rule, type Stage } from './functions/RasterFunction'
import { ColorRamp, ExtractBand } from './functions/values'
import type { Choice } from './Raster'
import rasters, { type RasterName } from './rasters'

/** What a request selects from a raster, and how to process it. */
export interface Wanted extends Choice {
  rule?: Rule
  bandIds?: number[]
}

export interface Statistics {
  min: number
  max: number
  mean: number
  deviation: number
}

const known = new Map<RasterName, Statistics[]>()

/** Computed from at most 1,000 pixels on each side, because more would change little. */
function statisticsOf(name: RasterName): Statistics[] {
  const found = known.get(name)
  if (found) return found
  const { extent, geographic, pixelSize, read } = rasters[name]
  const size = Math.max(pixelSize, (extent[2] - extent[0]) / 1000)
  const [width, height] = [(extent[2] - extent[0]) / size, (extent[3] - extent[1]) / size].map(Math.round)
  const { bands, mask } = read({ box: extent, geographic, width, height }, {})
  const statistics = bands.map((band): Statistics => {
    let [count, sum, squares, min, max] = [0, 0, 0, Infinity, -Infinity]
    for (let i = 0; i < band.length; i++) {
      if (mask && !mask[i]) continue
      const value = band[i]
      count++
      sum += value
      squares += value * value
      if (value < min) min = value
      if (value > max) max = value
    }
    const mean = sum / count
    return { min, max, mean, deviation: Math.sqrt(Math.max(0, squares / count - mean ** 2)) }
  })
  known.set(name, statistics)
  return statistics
}

function stageOf(name: RasterName, { rule, bandIds, ...choice }: Wanted, isPicture: boolean): Stage {
  const raster = rasters[name]
  const { min, max } = statisticsOf(name)[0]
  const source: Stage = {
    bands: raster.bands,
    range: [min, max],
    read: (frame) => raster.read(frame, choice),
  }
  const asked = rule ?? (isPicture && !bandIds ? raster.look : undefined)
  const stage = asked ? applyRule(source, asked, raster.functions) : source
  return bandIds ? ExtractBand(stage, { BandIDs: bandIds }) : stage
}

/** Without three bands to show as colors, the first one is drawn in gray. */
function lookOf(stage: Stage): Stage {
  return stage.bands.length < 3 ? ColorRamp(stage, { Colors: grey }) : stage
}

const answers = {
  statistics: statisticsOf,

  picture(name: RasterName, frame: Frame, wanted: Wanted, format: string): Uint8Array {
    return encodePicture(lookOf(stageOf(name, wanted, true)).read(frame), format)
  },

  /** The raw values, encoded in the requested format. */
  pixels(
    name: RasterName,
    frame: Frame,
    wanted: Wanted,
    {
      format,
      pixelType,
      tolerance,
      noData,
    }: { format: string; pixelType?: string; tolerance: number; noData?: number },
  ): Uint8Array {
    if (pixelType && !isPixelType(pixelType))
      throw new ServiceFault(400, `There is no pixel type "${pixelType}".`)
    let block: Block = stageOf(name, wanted, false).read(frame)
    if (pixelType) block = converted(block, pixelType as Block['pixelType'])
    if (format !== 'lerc') return encodeRaw(block, format === 'bip', noData)
    // With a tolerance of 0.5, whole numbers stay exact.
    return encodeLerc(block, block.pixelType.startsWith('F') ? tolerance : 0.5)
  },

  /** The values of one pixel for each of `wanted`, or null where there are none. */
  values(name: RasterName, frame: Frame, wanted: Wanted[]): (number[] | null)[] {
    return wanted.map((each) => {
      const { bands, mask } = stageOf(name, each, false).read(frame)
      return mask && !mask[0] ? null : bands.map((band) => band[0])
    })
  },

  look(name: RasterName, wanted: Wanted): Look {
    const stage = stageOf(name, wanted, true)
    return lookOf(stage).look ?? { kind: 'bands', names: stage.bands.slice(0, 3) }
  },
}

export type Answers = typeof answers
export default answers
