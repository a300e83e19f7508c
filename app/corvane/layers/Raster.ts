import { forwardCancel } from '../deferredUtils'
import Evented from '../Evented'
import Extent from '../geometry/Extent'
import request, { type CancellablePromise } from '../request'
import SpatialReference from '../SpatialReference'
import { appendPath } from '../urlUtils'
import viewParameters from './imageService/viewParameters'
import PixelBlock, { isSize, statisticsOf } from './PixelBlock'
import type { PixelData } from './pixelFilters/VectorFieldPixelFilter'
import detectFormat from './rasterFormats/detectFormat'
import type { DecodedImage } from './rasterFormats/JpgPlus'
import { decode as decodeLerc } from './rasterFormats/LercCodec'
import getPixelKind from './rasterFormats/pixelTypes'

type Parameters = Record<string, unknown> & {
  extent?: Extent
  width?: number
  height?: number
  format?: string | null
  noData?: number | null
}

export interface DecodeOptions {
  width: number
  height: number
  planes: number | null
  pixelType: string
  noDataValue?: number | null
}

type Bytes = Uint8Array<ArrayBuffer>
type Decode = (bytes: Bytes, options: DecodeOptions) => PixelBlock | Promise<PixelBlock | null>

export interface ReadOptions {
  imageServiceParameters: Parameters
  pixelType?: string | null
  /** Replaces the decoder for the response's format. It returns null if it has drawn the image itself. */
  decodeFunc?: Decode | null
}

type Callback = (data: PixelData, parameters: Parameters) => void

/** Reads the pixels of an image service as values. */
export default class Raster extends Evented {
  readonly declaredClass = 'corvane.layers.Raster'
  readonly validPixelTypes = ['U1', 'U2', 'U4', 'U8', 'U16', 'U32', 'S8', 'S16', 'S32', 'F32']
  readonly validFormats = ['lerc', 'jpeg', 'jpg', 'jpgpng', 'png', 'png8', 'png24', 'png32', 'bip', 'bsq']
  imageServiceUrl: string

  constructor(url: string) {
    super()
    if (!url) throw new Error('Image Service URL is not defined')
    this.imageServiceUrl = url
    this._eventMap = { 'raster-read-complete': ['pixelData', 'params'] }
    this.registerConnectEvents()
  }

  onRasterReadComplete(_pixelData: PixelData, _params: Parameters): void {}

  read(
    { imageServiceParameters: requested, pixelType, decodeFunc }: ReadOptions = {} as ReadOptions,
    callback?: Callback | null,
    errback?: ((error: Error) => void) | null,
  ): CancellablePromise<PixelData> {
    if (!requested) throw new Error('Insufficient parameters to read data')
    const isValidPixelType = !!pixelType && this.validPixelTypes.includes(pixelType)
    const format = requested.format?.toLowerCase()
    const { parameters, extent, width, height } = withView({
      ...requested,
      ...(!isValidPixelType && { pixelType: 'F32' }),
      ...(!this.validFormats.includes(format ?? '') && { format: 'lerc' }),
    })
    const {
      extent: _extent,
      width: _width,
      height: _height,
      disableClientCaching: _flag,
      ...content
    } = parameters
    const download = request<Blob>({
      url: appendPath(this.imageServiceUrl, 'exportImage'),
      content: { ...content, f: 'image' },
      handleAs: 'blob',
    })
    const options: DecodeOptions = {
      width,
      height,
      planes: null,
      noDataValue: requested.noData ?? null,
      pixelType: isValidPixelType ? pixelType : 'F32',
    }
    const result = download
      .then(async (blob) => {
        const pixelBlock = await decodeResponse(blob, String(parameters.format), options, decodeFunc)
        const data: PixelData = { pixelBlock, extent }
        this.onRasterReadComplete(data, parameters)
        callback?.(data, parameters)
        return data
      })
      .catch((error: Error) => {
        errback?.(error)
        throw error
      })
    if (errback) result.catch(() => undefined)
    return forwardCancel(download, result)
  }
}

/** Adds the view to the parameters, unless they already contain it as `size` and `bbox`. */
function withView(parameters: Parameters) {
  const { size, bbox, bboxSR } = parameters as { size?: string; bbox?: string; bboxSR?: string | number }
  if (size && bbox) {
    const [width, height] = size.split(',').map(Number) as [number, number]
    const [xmin, ymin, xmax, ymax] = bbox.split(',').map(Number) as [number, number, number, number]
    const reference = /^\s*\{/.test(String(bboxSR)) ? JSON.parse(String(bboxSR)) : Number(bboxSR)
    const extent = parameters.extent ?? new Extent(xmin, ymin, xmax, ymax, new SpatialReference(reference))
    return { parameters, extent, width, height }
  }
  const { extent, width, height, disableClientCaching } = parameters
  if (!isSize(width) || !isSize(height)) throw new Error('Incorrect Image Dimensions')
  if (extent?.declaredClass !== 'corvane.geometry.Extent') throw new Error('Incorrect extent')
  const view = viewParameters(extent, width, height, !!disableClientCaching)
  return { parameters: { ...parameters, ...view }, extent, width, height }
}

async function decodeResponse(
  blob: Blob,
  requestedFormat: string,
  options: DecodeOptions,
  decodeFunc: Decode | null | undefined,
): Promise<PixelBlock | null> {
  const bytes = new Uint8Array(await blob.arrayBuffer())
  const isRaw = /^(bsq|bip)$/i.test(requestedFormat)
  // Raw values can start with any bytes, so their format can't be detected. Only the server can say that it sent text.
  const isText = /^(text\/|application\/json)/.test(blob.type)
  const format = isRaw && !isText ? requestedFormat.toLowerCase() : detectFormat(bytes)
  if (format === 'error' || isText) throw new Error(new TextDecoder().decode(bytes))
  const decode = decodeFunc ?? decoders[format ?? '']
  if (!decode) throw new Error(`Format '${requestedFormat}' is not supported.`)
  return decode(bytes, options)
}

/** Decoders are only loaded when an image needs them. */
async function loadDecoder<T>(name: string, module: Promise<T>): Promise<T> {
  return module.catch(() => {
    throw new Error(`The ${name} decoder module is not loaded.`)
  })
}

const decoders: Record<string, Decode> = {
  jpeg: (bytes, options) => decodeImage('jpeg', import('./rasterFormats/JpgPlus'), bytes, options),
  png: (bytes, options) => decodeImage('png', import('./rasterFormats/Png'), bytes, options),
  bsq: async (bytes, options) => decodeRaw('decodeBSQ', bytes, options),
  bip: async (bytes, options) => decodeRaw('decodeBIP', bytes, options),
  lerc(bytes, options) {
    const { width, height } = requireSize(options)
    const kind = getPixelKind(options.pixelType, options.noDataValue)
    let block: PixelBlock | undefined
    let mask: Uint8Array | null | undefined
    for (let offset = 0; offset < bytes.length - 10; ) {
      const blob = decodeLerc(bytes, { offset, kind, mask })
      if (blob.width !== width || blob.height !== height)
        throw new Error('The decoded image dimensions are incorrect')
      if (blob.end <= offset) throw new Error('The pixels can’t be read. Some of them may be missing.')
      offset = blob.end
      mask = blob.mask
      block ??= new PixelBlock({
        width,
        height,
        mask,
        pixelType: kind.pixelType,
        pixels: [],
        statistics: [],
      })
      const { minValue, maxValue, noDataValue } = blob
      block.addData({ pixels: blob.pixels, statistics: { minValue, maxValue, noDataValue } })
    }
    return block!
  },
}

async function decodeImage(
  name: string,
  module: Promise<{ decode(bytes: Bytes): Promise<DecodedImage> }>,
  bytes: Bytes,
  options: DecodeOptions,
): Promise<PixelBlock> {
  const { decode } = await loadDecoder(name, module)
  const { width, height } = requireSize(options)
  const image = await decode(bytes)
  if (image.width !== width || image.height !== height)
    throw new Error('The decoded image dimensions are incorrect.')
  return toPixelBlock('U8', image)
}

async function decodeRaw(
  name: 'decodeBSQ' | 'decodeBIP',
  bytes: Bytes,
  options: DecodeOptions,
): Promise<PixelBlock> {
  const raw = await loadDecoder(name === 'decodeBSQ' ? 'bsq' : 'bip', import('./rasterFormats/Raw'))
  const { width, height } = requireSize(options)
  const kind = getPixelKind(options.pixelType, options.noDataValue)
  const bands = raw[name](bytes, { width, height, planes: options.planes, kind })
  return toPixelBlock(kind.pixelType, { width, height, ...bands })
}

function toPixelBlock(
  pixelType: string,
  { width, height, pixels, mask }: Pick<PixelBlock, 'width' | 'height' | 'pixels' | 'mask'>,
): PixelBlock {
  return new PixelBlock({ width, height, pixelType, pixels, mask, statistics: pixels.map(statisticsOf) })
}

function requireSize({ width, height }: DecodeOptions) {
  if (!isSize(height)) throw new Error('Height not provided.')
  if (!isSize(width)) throw new Error('Width not provided.')
  return { width, height }
}
