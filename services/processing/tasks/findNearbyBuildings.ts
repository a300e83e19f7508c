import { fill, simple } from '../../catalog/symbols'
import type { Context } from '../../Endpoints'
import buffer from '../../geometry/buffer'
import { describeField } from '../../layers/describe'
import query from '../../layers/query'
import type { Renderer } from '../../maps/drawing/types'
import ServiceFault from '../../ServiceFault'
import metersOf from '../metersOf'
import { fieldsOf } from '../shapes'
import task, { type FeatureSet } from '../Task'

const webMercator = { wkid: 102100, latestWkid: 3857 }

const searchAreaFields = fieldsOf({}, { Distance: 'Distance (m)' })

function buildingsIn(catalog: Context['catalog']) {
  const service = catalog.findService('Planning/LandAndBuildings', false)!
  return { service, layer: catalog.findLayer(service, 1)! }
}

export default task({
  label: 'Find Nearby Buildings',
  description: 'Finds the buildings in the sample town that are within a distance of one or more locations.',
  allowsGet: true,
  inputs: {
    Places: { label: 'Places', dataType: 'GPFeatureRecordSetLayer', geometryType: 'corvaneGeometryPoint' },
    Distance: {
      label: 'Distance',
      dataType: 'GPLinearUnit',
      value: { distance: 200, units: 'corvaneMeters' },
    },
  },
  outputs: {
    Buildings: {
      label: 'Buildings',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPolygon',
      fields: ({ catalog }) => (buildingsIn(catalog).layer.fields ?? []).map(describeField),
    },
    Reach: {
      label: 'Search area',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPolygon',
      fields: searchAreaFields,
      renderer: simple(fill([60, 110, 190, 50], [60, 110, 190, 255], 1)) as Renderer,
    },
    Count: { label: 'Number of buildings', dataType: 'GPLong' },
  },
  async run({ Places, Distance }, { context: { database, catalog }, outSR, info, warn, signal }) {
    const distance = metersOf(Distance, { min: 1, max: 5000 })
    const geometries = Places.features.flatMap(({ geometry }) => geometry ?? [])
    if (!geometries.length) throw new ServiceFault(400, 'Add at least one location.')
    const inputReference = geometries[0].spatialReference ?? Places.spatialReference ?? webMercator
    info(`Searching within ${Math.round(distance)} m of the locations.`)
    const searchArea = (await buffer(database, {
      geometries: JSON.stringify({ geometries }),
      inSR: JSON.stringify(inputReference),
      outSR: outSR ?? '102100',
      distances: String(distance),
      unit: '9001',
      unionResults: 'true',
    })) as { geometries: FeatureSet['features'][number]['geometry'][] }
    signal.throwIfAborted()
    info('Finding buildings.')
    const { service, layer } = buildingsIn(catalog)
    const parameters = {
      geometry: JSON.stringify(searchArea.geometries[0]),
      geometryType: 'corvaneGeometryPolygon',
      spatialRel: 'corvaneSpatialRelIntersects',
      inSR: outSR ?? '102100',
      outSR: outSR ?? '102100',
      outFields: '*',
    }
    const buildings = JSON.parse((await query(database, service, layer, parameters)) as string) as FeatureSet
    // If there are very many buildings, the query only returns some.
    const { count } = (await query(database, service, layer, { ...parameters, returnCountOnly: 'true' })) as {
      count: number
    }
    if (count > buildings.features.length)
      warn(`Only ${buildings.features.length} of ${count} buildings are listed.`)
    const { spatialReference } = buildings
    return {
      Reach: {
        geometryType: 'corvaneGeometryPolygon',
        spatialReference,
        fields: searchAreaFields,
        features: searchArea.geometries.map((geometry) => ({ geometry, attributes: { Distance: distance } })),
      },
      Buildings: buildings,
      Count: count,
    }
  },
})
