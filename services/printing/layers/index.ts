import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import { isInRange } from '../../maps/chooseLayers'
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

/** The first that knows a layer has it. */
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

/** Nothing for a layer that doesn't show at the map's scale. */
export default async function prepare(layer: LayerJson, print: Print): Promise<Printable | undefined> {
  const { opacity = 1, minScale, maxScale } = layer
  if (opacity <= 0 || !isInRange(print.view.scale, minScale, maxScale)) return
  const timed = layer.timeAnimation === false ? { ...print, time: undefined } : print
  for (const kind of kinds) {
    const printable = await kind(layer, timed)
    if (!printable) continue
    const source = String(layer.copyright || printable.source || '')
    return { ...printable, source, paint: (context) => paint(context, printable, opacity, print) }
  }
  throw new ServiceFault(400, 'Layers of its kind can’t be printed.')
}

async function paint(context: SKRSContext2D, printable: Printable, opacity: number, { view }: Print) {
  if (opacity >= 1) return printable.paint(context)
  // Faint as a whole: what lies on top of each other within the layer doesn't show through.
  const sheet = createCanvas(view.width, view.height)
  await printable.paint(sheet.getContext('2d'))
  context.globalAlpha = opacity
  context.drawImage(sheet, 0, 0)
  context.globalAlpha = 1
}
