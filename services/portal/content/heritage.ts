import { featureLayer, server, type default as WebMap } from './WebMap'

const layer = (id: number, title: string, visibility: boolean) =>
  featureLayer(`monuments-${id}`, title, `${server}/Heritage/FeatureServer/${id}`, { visibility })

/** Tables of one register, from servers that can do more or less. */
const map: WebMap = {
  id: 'monuments',
  title: 'Monuments',
  snippet: 'A register of monuments, as servers of different age and kind hand it out',
  tags: ['tables', 'tests'],
  extent: [
    [-96.75, 40.78],
    [-96.65, 40.84],
  ],
  layers: [
    layer(4, 'Fewer than it says', false),
    layer(3, 'Of an old server', false),
    layer(2, 'Without order', false),
    layer(1, 'Without pages', false),
    layer(0, 'Monuments', true),
  ],
}
export default map
