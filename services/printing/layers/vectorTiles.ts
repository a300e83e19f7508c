import ServiceFault from '../../ServiceFault'
import loadVectorTiles from '../../vectorTiles/drawing/loadVectorTiles'
import type { PrepareLayer } from './Printable'

/** Draws vector tiles with their style document, as on the screen. */
const vectorTiles: PrepareLayer = ({ type, styleUrl, token }, { reader, view }) => {
  if (type !== 'VectorTileLayer' || !styleUrl) return
  if (!view.reference.webMercator)
    throw new ServiceFault(400, 'Its tiles are only available in Web Mercator.')
  return loadVectorTiles(styleUrl, view, async (url) => (await reader.read(url, { token })).data)
}
export default vectorTiles
