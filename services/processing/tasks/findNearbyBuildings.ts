import { fill, simple } from '../../catalog/symbols'
import type { Context } from '../../Family'
import buffer from '../../geometry/buffer'
import { describeField } from '../../layers/describe'
import query from '../../layers/query'
import type { Renderer } from '../../maps/drawing/types'
import ServiceFault from '../../ServiceFault'
import task, { type FeatureSet } from '../Task'

const metres: Record<string, number> = {
  corvaneMeters: 1,
  corvaneKilometers: 1000,
  corvaneFeet: 0.3048,
  corvaneYards: 0.9144,
  corvaneMiles: 1609.344,
}
const farthest = 5000
const system = { wkid: 102100, latestWkid: 3857 }
const reachSchema = {
  geometryType: 'corvaneGeometryPolygon',
  spatialReference: system,
  fields: [{ name: 'Distance', type: 'corvaneFieldTypeDouble', alias: 'Distance in metres' }],
}

function buildingsIn(catalog: Context['catalog']) {
  const service = catalog.service('Planning/LandAndBuildings', false)!
  return { service, layer: catalog.layer(service, 1)! }
}

export default task({
  label: 'Find Nearby Buildings',
  description: 'Finds the buildings of the sample town that lie within a distance of places.',
  inputs: {
    Places: {
      label: 'Places',
      dataType: 'GPFeatureRecordSetLayer',
      schema: { geometryType: 'corvaneGeometryPoint', spatialReference: system, fields: [] },
    },
    Distance: {
      label: 'Distance',
      dataType: 'GPLinearUnit',
      value: { distance: 200, units: 'corvaneMeters' },
    },
  },
  outputs: {
    Reach: {
      label: 'Reach',
      dataType: 'GPFeatureRecordSetLayer',
      renderer: simple(fill([60, 110, 190, 50], [60, 110, 190, 255], 1)) as Renderer,
      schema: reachSchema,
    },
    Buildings: {
      label: 'Buildings',
      dataType: 'GPFeatureRecordSetLayer',
      schema: ({ catalog }) => {
        const { geometryType, fields = [] } = buildingsIn(catalog).layer
        return { geometryType, spatialReference: system, fields: fields.map(describeField) }
      },
    },
    Count: { label: 'Number of buildings', dataType: 'GPLong' },
  },
  async run({ Places, Distance }, { context: { database, catalog }, outSR, say, warn, signal }) {
    const distance = Distance.distance * (metres[Distance.units] ?? Number.NaN)
    if (!(distance > 0 && distance <= farthest))
      throw new ServiceFault(
        400,
        `The distance must be up to ${farthest} metres, in feet, miles or the like.`,
      )
    const geometries = Places.features.flatMap(({ geometry }) => geometry ?? [])
    if (!geometries.length) throw new ServiceFault(400, 'There are no places.')
    const own = geometries[0].spatialReference ?? Places.spatialReference ?? system
    say(`Measuring ${Math.round(distance)} m around ${geometries.length} places.`)
    const reach = (await buffer(database, {
      geometries: JSON.stringify({ geometries }),
      ...{ inSR: JSON.stringify(own), outSR: outSR ?? '102100' },
      ...{ distances: String(distance), unit: '9001', unionResults: 'true' },
    })) as { geometries: FeatureSet['features'][number]['geometry'][] }
    signal.throwIfAborted()
    say('Looking for buildings.')
    const { service, layer } = buildingsIn(catalog)
    const within = {
      geometry: JSON.stringify(reach.geometries[0]),
      ...{ geometryType: 'corvaneGeometryPolygon', spatialRel: 'corvaneSpatialRelIntersects' },
      ...{ inSR: outSR ?? '102100', outSR: outSR ?? '102100', outFields: '*' },
    }
    const buildings = JSON.parse((await query(database, service, layer, within)) as string) as FeatureSet
    // Of very many, only some come along.
    const { count } = (await query(database, service, layer, { ...within, returnCountOnly: 'true' })) as {
      count: number
    }
    if (count > buildings.features.length)
      warn(`Only ${buildings.features.length} of ${count} buildings are listed.`)
    const { spatialReference } = buildings
    return {
      Reach: {
        ...{ ...reachSchema, spatialReference },
        features: reach.geometries.map((geometry) => ({ geometry, attributes: { Distance: distance } })),
      },
      Buildings: buildings,
      Count: count,
    }
  },
})
