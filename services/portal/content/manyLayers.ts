import countries from '../../database/tables/countries'
import { featureLayer, server, type default as WebMap } from './WebMap'

const names = [...countries.records()].map(({ attributes }) => String(attributes.NAME)).sort()

/** Every country is a separate layer: lists and menus must cope with that many. */
const map: WebMap = {
  id: 'many-layers',
  title: 'A Layer for Every Country',
  snippet: 'Nearly two hundred layers, with every tenth one turned on',
  tags: ['countries', 'layers'],
  extent: [
    [-170, -55],
    [180, 78],
  ],
  layers: names.map((name, index) =>
    featureLayer(`country-${index + 1}`, name, `${server}/World/FeatureServer/2`, {
      visibility: index % 10 === 0,
      layerDefinition: { definitionExpression: `NAME = '${name.replaceAll("'", "''")}'` },
    }),
  ),
}
export default map
