import { featureLayer, server, type default as WebMap } from './WebMap'

const layer = (id: number, title: string, visibility: boolean) =>
  featureLayer(`monuments-${id}`, title, `${server}/Heritage/FeatureServer/${id}`, { visibility })

/** The same table from servers with different capabilities. */
const map: WebMap = {
  id: 'monuments',
  title: 'Monuments',
  snippet: 'A register of monuments, as different types of servers provide it',
  tags: ['tables', 'tests'],
  extent: [
    [-96.75, 40.78],
    [-96.65, 40.84],
  ],
  layers: [
    layer(4, 'Fewer records than announced', false),
    layer(3, 'From an old server', false),
    layer(2, 'Without sorting', false),
    layer(1, 'Without paging', false),
    layer(0, 'Monuments', true),
  ],
}
export default map
