import type { SKRSContext2D } from '@napi-rs/canvas'
import paintLayers from './drawing/paintLayers'
import readLayers, { type Picture } from './readLayers'
import type { ReadRecords } from './readRecords'

/** Draws layers onto a sheet that holds more than them; `Pictures` makes pictures of their own. */
export default async function paintMap(
  context: SKRSContext2D,
  picture: Picture,
  read: ReadRecords,
): Promise<void> {
  await paintLayers(context, picture.view, await readLayers(picture, read))
}
