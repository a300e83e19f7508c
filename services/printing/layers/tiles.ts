import type { Image } from '@napi-rs/canvas'
import { readReference } from '../../geometry/references'
import ServiceFault from '../../ServiceFault'
import type { TileInfo } from '../definition'
import type { Kind } from './Printable'

const atOnce = 12
const mostTiles = 1000

interface Tile {
  address: string
  place: [left: number, top: number, right: number, bottom: number]
}

/** Tiles of another server, of the level whose texts are as large as on the screen. */
const tiles: Kind = async (layer, { reader, view, run }) => {
  const { url, token, templateUrl } = layer
  const isTiled = templateUrl ? layer.tileInfo : layer.layerType === 'OrluneTiledMapServiceLayer'
  if (!isTiled) return
  const description = templateUrl
    ? { tileInfo: layer.tileInfo, copyrightText: undefined }
    : await reader.json<{ tileInfo?: TileInfo; copyrightText?: string }>(url!, { token })
  const { tileInfo } = description
  if (!tileInfo?.lods?.length) throw new ServiceFault(400, 'Its server has no tiles.')
  const system = JSON.stringify(tileInfo.spatialReference ?? { wkid: 102100 })
  const { srid, webMercator } = await readReference(run.context.database, system, 'tileInfo')
  if (srid !== view.reference.srid && !(webMercator && view.reference.webMercator)) {
    throw new ServiceFault(400, 'Its tiles come in another reference system than the map.')
  }
  const wanted = tilesOf(tileInfo, view, (level, row, column) =>
    templateUrl ? fill(templateUrl, level, row, column) : `${url}/tile/${level}/${row}/${column}`,
  )
  if (wanted.length > mostTiles) throw new ServiceFault(400, 'Its tiles are too small for this map.')
  const pictures: [Tile, Image][] = []
  let failures = 0
  const rest = wanted.values()
  await Promise.all(
    Array.from({ length: atOnce }, async () => {
      for (const tile of rest) {
        const picture = await reader.picture(tile.address, { token }).catch(() => run.signal.throwIfAborted())
        if (picture) pictures.push([tile, picture])
        else failures++
      }
    }),
  )
  // At its edges a map may have no tiles.
  if (failures && !pictures.length) throw new ServiceFault(400, 'Its tiles can’t be read.')
  return {
    source: description.copyrightText,
    paint: (context) => {
      for (const [{ place }, picture] of pictures) {
        const [left, top, right, bottom] = place.map(Math.round)
        context.drawImage(picture, left, top, right - left, bottom - top)
      }
    },
  }
}
export default tiles

function tilesOf(
  { lods, origin, rows, cols }: TileInfo,
  { box, width, dpi }: { box: number[]; width: number; dpi: number },
  addressOf: (level: number, row: number, column: number) => string,
): Tile[] {
  const pixel = (box[2] - box[0]) / width
  const screen = (pixel * dpi) / 96
  const distance = ({ resolution }: { resolution: number }) => Math.abs(Math.log(resolution / screen))
  const { level, resolution } = lods.reduce((best, lod) => (distance(lod) < distance(best) ? lod : best))
  const [across, down] = [cols * resolution, rows * resolution]
  const round = Math.round((-2 * origin.x) / across)
  const found: Tile[] = []
  for (let row = Math.max(0, Math.floor((origin.y - box[3]) / down)); origin.y - row * down > box[1]; row++) {
    for (
      let column = Math.floor((box[0] - origin.x) / across);
      origin.x + column * across < box[2];
      column++
    ) {
      const left = (origin.x + column * across - box[0]) / pixel
      const top = (box[3] - origin.y + row * down) / pixel
      // Beyond the date line the world begins again.
      const within = round > 0 ? ((column % round) + round) % round : column
      found.push({
        address: addressOf(level, row, within),
        place: [left, top, left + across / pixel, top + down / pixel],
      })
      if (found.length > mostTiles) return found
    }
  }
  return found
}

function fill(template: string, level: number, row: number, column: number): string {
  const values: Record<string, number | string> = {
    level,
    z: level,
    row,
    y: row,
    col: column,
    column,
    x: column,
    subdomain: 'a',
    s: 'a',
  }
  return template.replace(/\{(\w+)\}/g, (whole, name) => String(values[name.toLowerCase()] ?? whole))
}
