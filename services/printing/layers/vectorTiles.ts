import ServiceFault from '../../ServiceFault'
import readDrawing from '../../vectorTiles/drawing/readDrawing'
import type { Kind } from './Printable'

/** Draws vector tiles with their style document, as on the screen. */
const vectorTiles: Kind = ({ type, styleUrl, token }, { reader, view }) => {
  if (type !== 'VectorTileLayer' || !styleUrl) return
  if (!view.reference.webMercator)
    throw new ServiceFault(400, 'Its tiles are only available in Web Mercator.')
  return readDrawing(styleUrl, view, async (address) => (await reader.read(address, { token })).data)
}
export default vectorTiles
