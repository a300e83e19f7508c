import type { SKRSContext2D } from '@napi-rs/canvas'
import paintLayers from './drawing/paintLayers'
import readLayers, { type Picture } from './readLayers'
import type { ReadRecords } from './readRecords'

/** Draws layers onto a canvas that also contains other things. `Pictures` creates separate images. */
export default async function paintMap(
  context: SKRSContext2D,
  picture: Picture,
  read: ReadRecords,
): Promise<void> {
  await paintLayers(context, picture.view, await readLayers(picture, read))
}
