/*
 * Checks how route parameters are turned into the names and values that are sent to the service.
 * The first test covers a new object with stops, and the table covers one setting or combination
 * per row. Both compare with the same set of defaults, so a parameter that appears without being
 * set makes them fail.
 */
import { expect, it } from 'vitest'
import Point from '../geometry/Point'
import Graphic from '../graphic'
import SpatialReference from '../SpatialReference'
import DataFile from './DataFile'
import FeatureSet from './FeatureSet'
import RouteParameters from './RouteParameters'

/**
 * What a new object sends before anything is set: its flags, including those that are false, and
 * the type of the line.
 */
const defaults = {
  returnDirections: false,
  returnRoutes: true,
  returnZ: true,
  returnStops: false,
  returnBarriers: false,
  returnPolygonBarriers: false,
  returnPolylineBarriers: false,
  outputLines: 'corvaneNAOutputLineTrueShape',
}

function createFeatureSet(...points: Point[]): FeatureSet {
  const set = new FeatureSet()
  set.features = points.map((point, index) => new Graphic(point, null, { Name: `Stop ${index}` }))
  return set
}

it('sends the stops and the parameters that are set, and nothing else', () => {
  const parameters = new RouteParameters()
  parameters.stops = createFeatureSet(new Point(1, 2), new Point(3, 4))
  // The stops are a JSON string, so they are taken out and parsed below instead of being compared
  // as text.
  const { stops, ...rest } = parameters.toJson()
  expect(rest).toEqual(defaults)
  const geometry = { x: 1, y: 2, spatialReference: { wkid: 4326 } }
  expect(JSON.parse(stops as string)).toEqual({
    type: 'features',
    features: [{ geometry, attributes: { Name: 'Stop 0' } }, expect.anything()],
    doNotLocateOnRestrictedElements: true,
  })
})

const mode = { name: 'On Foot', type: 'WALK', id: 'walk' }
const reference = new SpatialReference('PROJCS["Mine"]')
// A row has the settings and what they add to the defaults. An empty second object means that the
// setting is dropped, as for the unit "toString", which a plain property lookup would find on any
// object.
it.each<[Partial<RouteParameters>, object]>([
  [{ outSpatialReference: new SpatialReference(102100) }, { outSR: 102100 }],
  [{ outSpatialReference: reference }, { outSR: '{"wkt":"PROJCS[\\"Mine\\"]"}' }],
  [{ directionsOutputType: 'Complete' }, { directionsOutputType: 'corvaneDOTComplete' }],
  [{ directionsOutputType: 'Custom' }, { directionsOutputType: 'Custom' }],
  [{ directionsLengthUnits: 'corvaneMiles' }, { directionsLengthUnits: 'corvaneNAUMiles' }],
  [{ directionsLengthUnits: 'toString' }, {}],
  [{ travelMode: 'walk' }, { travelMode: 'walk' }],
  [{ travelMode: mode }, { travelMode: JSON.stringify(mode) }],
  [{ accumulateAttributes: [] }, { accumulateAttributeNames: '' }],
  [{ restrictionAttributes: ['Oneway', 'Toll'] }, { restrictionAttributeNames: 'Oneway,Toll' }],
  [
    { startTime: new Date(5), startTimeIsUTC: true },
    { startTime: 5, startTimeIsUTC: true },
  ],
  [{ stops: createFeatureSet(), barriers: createFeatureSet() }, {}],
  [{ barriers: new DataFile({ url: 'x' }) }, { barriers: '{"type":"features","url":"x"}' }],
  [{ polygonBarriers: { layerName: 'a' } }, { polygonBarriers: '{"layerName":"a"}' }],
])('%o is sent as %o', (settings, expected) => {
  // `toEqual` compares the whole object, so parameters that a row doesn't list are errors too.
  expect(Object.assign(new RouteParameters(), settings).toJson()).toEqual({ ...defaults, ...expected })
})
