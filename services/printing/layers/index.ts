import isInScale from '../../../rules/scales/isInScale'
import paintFaintly from '../../maps/drawing/paintFaintly'
import type { View } from '../../maps/readMap'
import ServiceFault from '../../ServiceFault'
import type { LayerJson } from '../definition'
import collection from './collection'
import featureLayer from './featureLayer'
import imageService from './imageService'
import mapService from './mapService'
import ownService from './ownService'
import type { Kind, Print, Printable } from './Printable'
import sentPicture from './sentPicture'
import tiles from './tiles'
import vectorTiles from './vectorTiles'
import wms from './wms'

/** The first kind that supports a layer prepares it. */
const kinds: Kind[] = [
  collection,
  sentPicture,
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
  const { service, covered, isIncomplete, ...sent } = layer
  if (service) {
    const whole = await prepareOne(
      { ...sent, featureCollection: undefined, type: undefined, ...service },
      print,
    )
      .then((printable) => ({ printable }))
      .catch(() => undefined)
    if (whole) return whole.printable
  }
  const printable = await prepareOne(sent, print)
  if (!printable || !(isIncomplete || (covered && !holds(covered, print.view)))) return printable
  return { ...printable, isIncomplete: true }
}

/** Clips a layer to one side of a swipe, except for its labels. */
function clipped(
  printable: Printable,
  clip: NonNullable<LayerJson['clip']>,
  { box, width }: View,
): Printable {
  const [left, bottom, right, top] = box
  const pixel = (right - left) / width
  const { xmin = left, ymin = bottom, xmax = right, ymax = top } = clip
  return {
    ...printable,
    paint: async (context) => {
      context.save()
      context.beginPath()
      context.rect((xmin - left) / pixel, (top - ymax) / pixel, (xmax - xmin) / pixel, (ymax - ymin) / pixel)
      context.clip()
      await printable.paint(context)
      context.restore()
    },
  }
}

/** Whether the sent features cover the map. A slightly larger map isn't worth a note. */
function holds(
  { xmin, ymin, xmax, ymax }: NonNullable<LayerJson['covered']>,
  { box: [left, bottom, right, top] }: View,
): boolean {
  const leeway = (right - left) / 50
  return xmin <= left + leeway && ymin <= bottom + leeway && xmax >= right - leeway && ymax >= top - leeway
}

async function prepareOne(layer: LayerJson, print: Print): Promise<Printable | undefined> {
  const { opacity = 1 } = layer
  if (opacity <= 0 || !isInScale(print.view.scale, layer)) return
  const timed = layer.timeAnimation === false ? { ...print, time: undefined } : print
  for (const kind of kinds) {
    const found = await kind(layer, timed)
    if (!found) continue
    const printable = layer.clip ? clipped(found, layer.clip, print.view) : found
    const source = String(layer.copyright || printable.source || '')
    if (opacity >= 1) return { ...printable, source }
    const paint: Printable['paint'] = (context) =>
      paintFaintly(context, print.view, opacity, (own) => printable.paint(own))
    return { ...printable, source, paint, opacity }
  }
  throw new ServiceFault(400, 'Layers of this type can’t be printed.')
}
