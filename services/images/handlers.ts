import ServiceFault from '../ServiceFault'
import type Block from './Block'
import { convertBlock, isPixelType } from './Block'
import type Frame from './Frame'
import encodeImage from './formats/encodeImage'
import encodeLerc from './formats/lerc'
import encodeRaw from './formats/raw'
import applyRule from './functions/applyRule'
import { grayscale, type LegendInfo, type Rule, type Stage } from './functions/RasterFunction'
import { ColorRamp, ExtractBand } from './functions/values'
import type { ImageSelection } from './Raster'
import rasters, { type RasterName } from './rasters'

/** What a request selects from a raster, and how to process it. */
export interface RasterRequest extends ImageSelection {
  rule?: Rule
  bandIds?: number[]
}

export interface Statistics {
  min: number
  max: number
  mean: number
  deviation: number
}

const cache = new Map<RasterName, Statistics[]>()

/** The statistics of each band, from at most 1,000 by 1,000 pixels, because more would change little. */
function statisticsOf(name: RasterName): Statistics[] {
  const cached = cache.get(name)
  if (cached) return cached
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
  cache.set(name, statistics)
  return statistics
}

function createStage(
  name: RasterName,
  { rule, bandIds, ...selection }: RasterRequest,
  isImage: boolean,
): Stage {
  const raster = rasters[name]
  const { min, max } = statisticsOf(name)[0]
  const source: Stage = {
    bands: raster.bands,
    range: [min, max],
    read: (frame) => raster.read(frame, selection),
  }
  const requestedRule = rule ?? (isImage && !bandIds ? raster.defaultRule : undefined)
  const stage = requestedRule ? applyRule(source, requestedRule, raster.functions) : source
  return bandIds ? ExtractBand(stage, { BandIDs: bandIds }) : stage
}

/** Without three bands to show as colors, the first one is drawn in gray. */
function ensureColors(stage: Stage): Stage {
  return stage.bands.length < 3 ? ColorRamp(stage, { Colors: grayscale }) : stage
}

const handlers = {
  statistics: statisticsOf,

  renderImage(name: RasterName, frame: Frame, rasterRequest: RasterRequest, format: string): Uint8Array {
    return encodeImage(ensureColors(createStage(name, rasterRequest, true)).read(frame), format)
  },

  /** The raw values, encoded in the requested format. */
  pixels(
    name: RasterName,
    frame: Frame,
    rasterRequest: RasterRequest,
    {
      format,
      pixelType,
      tolerance,
      noData,
    }: { format: string; pixelType?: string; tolerance: number; noData?: number },
  ): Uint8Array {
    if (pixelType && !isPixelType(pixelType))
      throw new ServiceFault(400, `There is no pixel type "${pixelType}".`)
    let block: Block = createStage(name, rasterRequest, false).read(frame)
    if (pixelType) block = convertBlock(block, pixelType as Block['pixelType'])
    if (format !== 'lerc') return encodeRaw(block, format === 'bip', noData)
    // With a tolerance of 0.5, whole numbers stay exact.
    return encodeLerc(block, block.pixelType.startsWith('F') ? tolerance : 0.5)
  },

  /** The values of one pixel for each request, or null where there are none. */
  values(name: RasterName, frame: Frame, rasterRequests: RasterRequest[]): (number[] | null)[] {
    return rasterRequests.map((each) => {
      const { bands, mask } = createStage(name, each, false).read(frame)
      return mask && !mask[0] ? null : bands.map((band) => band[0])
    })
  },

  legend(name: RasterName, rasterRequest: RasterRequest): LegendInfo {
    const stage = createStage(name, rasterRequest, true)
    return ensureColors(stage).legend ?? { kind: 'bands', names: stage.bands.slice(0, 3) }
  },
}

export type Handlers = typeof handlers
export default handlers
