import type { SKRSContext2D } from '@napi-rs/canvas'
import paintLayers from './drawing/paintLayers'
import readLayers, { type ImageRequest } from './readLayers'
import type { ReadRecords } from './readRecords'

/** Draws layers onto a canvas that also contains other things. `MapImages` creates separate images. */
export default async function paintMap(
  context: SKRSContext2D,
  request: ImageRequest,
  read: ReadRecords,
): Promise<void> {
  await paintLayers(context, request.view, await readLayers(request, read))
}
