import isInScale from '../../../rules/scales/isInScale'
import paintWithOpacity from '../../maps/drawing/paintWithOpacity'
import type { View } from '../../maps/readMap'
import ServiceFault from '../../ServiceFault'
import type { LayerJson } from '../definition'
import collection from './collection'
import featureLayer from './featureLayer'
import imageService from './imageService'
import mapService from './mapService'
import ownService from './ownService'
import type { PrepareLayer, Print, Printable } from './Printable'
import sentImage from './sentImage'
import tiles from './tiles'
import vectorTiles from './vectorTiles'
import wms from './wms'

/** The first function that supports a layer prepares it. */
const preparers: PrepareLayer[] = [
  collection,
  sentImage,
  wms,
  vectorTiles,
  ownService,
  tiles,
  imageService,
  featureLayer,
  mapService,
]

/**
 * Returns undefined for a layer that isn't visible at the map's scale. The page only sends the features on its screen,
 * but paper may show more, so the layer's service is preferred if it has one.
 */
export default async function prepare(layer: LayerJson, print: Print): Promise<Printable | undefined> {
  const { service, covered, isIncomplete, ...sentLayer } = layer
  if (service) {
    const fromService = await prepareOne(
      { ...sentLayer, featureCollection: undefined, type: undefined, ...service },
      print,
    )
      .then((printable) => ({ printable }))
      .catch(() => undefined)
    if (fromService) return fromService.printable
  }
  const printable = await prepareOne(sentLayer, print)
  if (!printable || !(isIncomplete || (covered && !covers(covered, print.view)))) return printable
  return { ...printable, isIncomplete: true }
}

/** Clips a layer to one side of a swipe, except for its labels. */
function clipLayer(
  printable: Printable,
  clip: NonNullable<LayerJson['clip']>,
  { box, width }: View,
): Printable {
  const [left, bottom, right, top] = box
  const pixelSize = (right - left) / width
  const { xmin = left, ymin = bottom, xmax = right, ymax = top } = clip
  return {
    ...printable,
    paint: async (context) => {
      context.save()
      context.beginPath()
      context.rect(
        (xmin - left) / pixelSize,
        (top - ymax) / pixelSize,
        (xmax - xmin) / pixelSize,
        (ymax - ymin) / pixelSize,
      )
      context.clip()
      await printable.paint(context)
      context.restore()
    },
  }
}

/** Whether the sent features cover the map. A slightly larger map isn't worth a note. */
function covers(
  { xmin, ymin, xmax, ymax }: NonNullable<LayerJson['covered']>,
  { box: [left, bottom, right, top] }: View,
): boolean {
  const tolerance = (right - left) / 50
  return (
    xmin <= left + tolerance &&
    ymin <= bottom + tolerance &&
    xmax >= right - tolerance &&
    ymax >= top - tolerance
  )
}

async function prepareOne(layer: LayerJson, print: Print): Promise<Printable | undefined> {
  const { opacity = 1 } = layer
  if (opacity <= 0 || !isInScale(print.view.scale, layer)) return
  const layerPrint = layer.timeAnimation === false ? { ...print, time: undefined } : print
  for (const prepareLayer of preparers) {
    const prepared = await prepareLayer(layer, layerPrint)
    if (!prepared) continue
    const printable = layer.clip ? clipLayer(prepared, layer.clip, print.view) : prepared
    const source = String(layer.copyright || printable.source || '')
    if (opacity >= 1) return { ...printable, source }
    const paint: Printable['paint'] = (context) =>
      paintWithOpacity(context, print.view, opacity, (target) => printable.paint(target))
    return { ...printable, source, paint, opacity }
  }
  throw new ServiceFault(400, 'Layers of this type can’t be printed.')
}
