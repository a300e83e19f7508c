/*
 * Runs the tasks against a service whose address the test run provides, and replaces `fetch` only
 * where a test needs a special response. A typical test fills a parameter object, awaits a method
 * of a task, and compares the result with a value that can often be worked out by hand. Some also
 * check that the event and the callback get the same result. Tasks are shared by the tests of a
 * group, and their listeners stay registered from one test to the next.
 */
import { describe, expect, inject, it, vi } from 'vitest'
import Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import Point from '../geometry/Point'
import Polygon from '../geometry/Polygon'
import Polyline from '../geometry/Polyline'
import Graphic from '../graphic'
import DynamicLayerInfo from '../layers/DynamicLayerInfo'
import AreasAndLengthsParameters from './AreasAndLengthsParameters'
import BufferParameters from './BufferParameters'
import DistanceParameters from './DistanceParameters'
import FeatureSet from './FeatureSet'
import GeometryService from './GeometryService'
import IdentifyParameters from './IdentifyParameters'
import IdentifyTask from './IdentifyTask'
import LengthsParameters from './LengthsParameters'
import QueryTask from './QueryTask'
import Query from './query'
import RelationParameters from './RelationParameters'
import RelationshipQuery from './RelationshipQuery'
import StatisticDefinition from './StatisticDefinition'
import Task, { type Callback, type Errback } from './Task'

const services = inject('services')
/**
 * The address has a query, so an operation's name has to go before the `?`, not at the end of the
 * text.
 */
const service = new GeometryService(
  `${services}/server/rest/services/Utilities/Geometry/GeometryServer?test=1`,
)
/**
 * Units are metres here: a box of 1000 by 1000 measures 100 hectares below.
 */
const plane = { wkid: 25832 }

function fill<T extends object>(parameters: T, values: Partial<T>): T {
  return Object.assign(parameters, values)
}

function box(xmin: number, ymin: number, xmax: number, ymax: number): Polygon {
  return Polygon.fromExtent(new Extent(xmin, ymin, xmax, ymax, plane))
}

function line(...path: number[][]): Polyline {
  return new Polyline({ paths: [path], spatialReference: plane })
}

/** A task that returns its own parameters as a result. */
class Finder extends Task {
  constructor(url: string) {
    super(url)
    // The names follow the order of the tuple in `find`: `[record, 1]` arrives in the event as `{
    // result: record, count: 1 }`.
    this._eventMap = { 'find-complete': ['result', 'count'] }
    this.registerConnectEvents()
  }

  onFindComplete(_result: object, _count: number) {}

  find(parameters: object, callback?: Callback<[object, number]>, errback?: Errback): Promise<object> {
    const response = 'fail' in parameters ? Promise.reject(new Error('no way')) : Promise.resolve(parameters)
    const request = Object.assign(response, { cancel: () => undefined })
    // The callback gets both values of the tuple as arguments, while the promise resolves to the
    // first alone.
    return this.reportResult(request, (record): [object, number] => [this._encode(record), 1], {
      hook: 'onFindComplete',
      callback,
      errback,
    })
  }
}

describe('the base class of tasks', () => {
  const task = new Finder('http://a.example/find?token=1&x=a%20b')

  it('splits its URL, and encodes the parameters that are set', () => {
    expect(task._url).toEqual({ path: 'http://a.example/find', query: { token: '1', x: 'a b' } })
    // Only null and undefined are left out, while 0 and false must survive. The point has no
    // reference of its own, and 4326 is expected for it.
    const record = { a: null, b: undefined, c: 0, d: false, e: 'x', point: new Point(1, 2) }
    const point = { x: 1, y: 2, spatialReference: { wkid: 4326 } }
    expect(task._encode(record)).toEqual({ c: 0, d: false, e: 'x', point: JSON.stringify(point) })
    // With true as the second argument, the point stays an object instead of becoming JSON text.
    expect(task._encode(record, true)).toMatchObject({ point })
  })

  it('normalizes geometries, and then reports the result with an event, a callback, and a promise', async () => {
    const stops = new FeatureSet()
    // Longitudes wrap by 360: 190 becomes -170 here inside a feature set, and the plain point at
    // -190 becomes 170.
    stops.features = [new Graphic(new Point(190, 1), null, { NAME: 'a' })]
    const [event, callback] = [vi.fn(), vi.fn()]
    task.on('find-complete', event)
    const result = (await task.find({ stops, place: new Point(-190, 2) }, callback)) as Record<string, string>
    expect(JSON.parse(result['place']!)).toMatchObject({ x: 170 })
    expect(JSON.parse(result['stops']!).features[0].geometry).toMatchObject({ x: -170 })
    expect(event).toHaveBeenCalledWith({ result, count: 1 })
    expect(callback).toHaveBeenCalledWith(result, 1)
  })

  it('reports an error once to each listener', async () => {
    const [event, errback] = [vi.fn(), vi.fn()]
    task.on('error', event)
    // A failure reaches the event, the errback and the promise. The counts below catch an error
    // that is passed on twice to a listener.
    await expect(task.find({ fail: true }, null, errback)).rejects.toThrow('no way')
    expect(event).toHaveBeenCalledExactlyOnceWith({ error: expect.any(Error) })
    expect(errback).toHaveBeenCalledOnce()
  })
})

describe('the geometry service', () => {
  it('measures areas, lengths, and distances', async () => {
    const polygon = box(500000, 5500000, 501000, 5501000)
    const measured = vi.fn()
    service.on('areas-and-lengths-complete', measured)
    const result = await service.areasAndLengths(
      fill(new AreasAndLengthsParameters(), {
        polygons: [polygon],
        areaUnit: GeometryService.UNIT_HECTARES,
        lengthUnit: GeometryService.UNIT_KILOMETER,
        calculationType: 'planar',
      }),
    )
    // 1000 m by 1000 m is 1,000,000 m², or 100 hectares, and the outline is 4 times 1 km.
    expect(result.areas[0]).toBeCloseTo(100, 6)
    expect(result.lengths[0]).toBeCloseTo(4, 6)
    expect(measured).toHaveBeenCalledWith({ result })
    const road = new Polyline({
      paths: [
        [
          [0, 0],
          [1, 0],
        ],
      ],
    })
    const { lengths } = await service.lengths(
      fill(new LengthsParameters(), { polylines: [road], lengthUnit: 9036, geodesic: true }),
    )
    // One degree along the equator: 40,075 km / 360 is about 111.32 km.
    expect(lengths[0]).toBeCloseTo(111.32, 2)
    const distance = await service.distance(
      fill(new DistanceParameters(), {
        geometry1: new Point(0, 0, plane),
        geometry2: new Point(3, 4, plane),
        distanceUnit: GeometryService.UNIT_METER,
      }),
    )
    expect(distance).toBeCloseTo(5)
  })

  it('combines, cuts, reshapes, compares, and buffers geometries', async () => {
    const [a, b] = [box(0, 0, 10, 10), box(5, 5, 15, 15)]
    const widthOf = (geometry: Geometry | undefined) => geometry!.getExtent()!.getWidth()
    expect(widthOf(await service.union([a, b]))).toBe(15)
    expect((await service.simplify([a]))[0]!.spatialReference.wkid).toBe(plane.wkid)
    // The line runs one unit past the box at both ends, so it cuts right through at x = 4 and
    // leaves widths of 4 and 6. Both pieces come from input 0, hence the two zeros.
    const { cutIndexes, geometries } = await service.cut([a], line([4, -1], [4, 11]))
    expect(cutIndexes).toEqual([0, 0])
    // `sort` without a function compares as text, which suits single digits but would put 10
    // before 4.
    expect(geometries.map(widthOf).sort()).toEqual([4, 6])
    const reshaped = await service.reshape(a, line([2, -1], [2, 5], [8, 5], [8, -1]))
    expect(reshaped.type).toBe('polygon')
    const relations = await service.relation(
      fill(new RelationParameters(), {
        geometries1: [new Point(50, 50, plane), new Point(1, 1, plane)],
        geometries2: [a],
        relation: RelationParameters.SPATIAL_REL_INTERSECTION,
      }),
    )
    // Only the second point lies in the box, and the pair names both geometries by their index.
    expect(relations).toEqual([{ geometry1Index: 1, geometry2Index: 0 }])
    const buffers = await service.buffer(
      fill(new BufferParameters(), {
        geometries: [new Extent(0, 0, 10, 10, plane)],
        distances: [5],
        unit: GeometryService.UNIT_METER,
        outSpatialReference: plane,
      }),
    )
    expect(widthOf(buffers[0])).toBeCloseTo(20)
  })

  it("converts coordinates to text and back, and reports text that it can't read", async () => {
    const [text] = await service.toGeoCoordinateString({
      sr: 4326,
      coordinates: [[13.4, 52.5]],
      conversionType: 'DDM',
    })
    const [back] = await service.fromGeoCoordinateString({
      sr: 4326,
      strings: [text!],
      conversionType: 'DDM',
    })
    expect(back![0]).toBeCloseTo(13.4, 3)
    const errback = vi.fn()
    // The promise is dropped here, so `waitFor` repeats the check until the errback has run.
    void service.fromGeoCoordinateString({ sr: 4326, strings: ['?'], conversionType: 'DDM' }, null, errback)
    await vi.waitFor(() => expect(errback).toHaveBeenCalledWith(expect.objectContaining({ code: 400 })))
  })
})

describe('a query task', () => {
  const cities = new QueryTask(`${services}/server/rest/services/World/MapServer/0`)

  it('queries features, IDs, counts, extents, and statistics', async () => {
    const where = '1=1'
    const query = new Query({
      where,
      num: 3,
      outFields: ['*'],
      returnGeometry: true,
      outSpatialReference: { wkid: 102100 },
    })
    const completed = vi.fn()
    cities.on('complete', completed)
    const set = await cities.execute(query)
    expect(set.features).toHaveLength(3)
    expect(set.features[0]!.geometry!.spatialReference.isWebMercator()).toBe(true)
    expect(completed).toHaveBeenCalledWith({ featureSet: set })
    const count = await cities.executeForCount(new Query())
    expect(count).toBeGreaterThan(3)
    expect(await cities.executeForIds(new Query({ where: '1=0' }))).toEqual([])
    expect((await cities.executeForExtent(new Query())).extent!.getWidth()).toBeGreaterThan(100)
    const field = set.objectIdFieldName!
    const statistic = new StatisticDefinition({
      statisticType: 'max',
      onStatisticField: field,
      outStatisticFieldName: 'TOP',
    })
    const { features } = await cities.execute(new Query({ outStatistics: [statistic] }))
    // If n IDs are distinct positive integers, the highest is at least n. `Number` also accepts a
    // statistic that arrives as text.
    expect(Number(features[0]!.attributes['TOP'])).toBeGreaterThanOrEqual(count)
  })

  it('a response without a count or IDs is an error, not a count of 0', async () => {
    // Each response stands beside its count, and null means that the call has to fail. A list of
    // IDs counts by its length, `[4,7]` as 2, and a null list as 0.
    const responses = [
      ['{}', null],
      ['null', null],
      ['{"objectIds":null}', 0],
      ['{"objectIds":[4,7]}', 2],
    ] as const
    for (const [response, count] of responses) {
      vi.spyOn(window, 'fetch').mockResolvedValueOnce(new Response(response))
      const result = cities.executeForCount(new Query())
      if (count === null) await expect(result).rejects.toThrow('can’t be read')
      else expect(await result).toBe(count)
    }
    vi.restoreAllMocks()
  })

  it('a response without a list is an error, not an empty result', async () => {
    vi.spyOn(window, 'fetch').mockResolvedValueOnce(new Response('{}'))
    await expect(cities.execute(new Query())).rejects.toThrow('can’t be read')
    vi.spyOn(window, 'fetch').mockResolvedValueOnce(new Response('{}'))
    await expect(cities.executeForIds(new Query())).rejects.toThrow('can’t be read')
    // A list that is present but null means no results, unlike a missing one.
    vi.spyOn(window, 'fetch').mockResolvedValueOnce(new Response('{"objectIds":null}'))
    expect(await cities.executeForIds(new Query())).toEqual([])
    vi.spyOn(window, 'fetch').mockResolvedValueOnce(new Response('{"features":null}'))
    expect((await cities.execute(new Query())).features).toEqual([])
    const related = () => cities.executeRelationshipQuery(new RelationshipQuery())
    for (const response of ['{}', '[]']) {
      vi.spyOn(window, 'fetch').mockResolvedValueOnce(new Response(response))
      await expect(related()).rejects.toThrow('can’t be read')
    }
    // This is the last prepared response, and once it is used up, the spy passes calls on to the
    // real `fetch`.
    vi.spyOn(window, 'fetch').mockResolvedValueOnce(new Response('{"relatedRecordGroups":[]}'))
    expect(await related()).toEqual({})
  })

  it('finds features on both sides of the date line', async () => {
    const countOf = (geometry: Extent) => cities.executeForCount(new Query({ geometry }))
    const [west, east] = [
      await countOf(new Extent(170, -50, 180, 50)),
      await countOf(new Extent(-180, -50, -170, 50)),
    ]
    // The part from 180 to 190 is the same place as -180 to -170, so the counts of both sides add
    // up.
    expect(await countOf(new Extent(170, -50, 190, 50))).toBe(west + east)
    // The product is 0 if either side is empty, and then the sum couldn't reveal a lost side.
    expect(west * east).toBeGreaterThan(0)
  })

  it('groups related records by the record that they belong to', async () => {
    const citizenRequests = new QueryTask(
      `${services}/demo/server/rest/services/CitizenRequests/FeatureServer/0`,
    )
    // The request is limited to 20 records at most, and at least one of them must have related
    // records for the first entry below to exist.
    const objectIds = (await citizenRequests.executeForIds(new Query())).slice(0, 20)
    const query = fill(new RelationshipQuery(), { objectIds, relationshipId: 0, outFields: ['*'] })
    const related = await citizenRequests.executeRelationshipQuery(query)
    const [id, set] = Object.entries(related)[0]!
    expect(objectIds.map(String)).toContain(id)
    expect(set).toBeInstanceOf(FeatureSet)
    expect(set.features.length).toBeGreaterThan(0)
  })

  it('reads and writes feature sets without loss', () => {
    const json = {
      objectIdFieldName: 'ID',
      geometryType: 'corvaneGeometryPoint' as const,
      spatialReference: { wkid: 102100 },
      fields: [{ name: 'ID', type: 'corvaneFieldTypeOID' }],
      features: [{ geometry: { x: 1, y: 2 }, attributes: { ID: 7 } }, { attributes: { ID: 8 } }],
    }
    const written = new FeatureSet(json).toJson()
    expect(written).toMatchObject(json)
    // `toMatchObject` ignores extra properties, so a `geometry: null` on the second feature would
    // go unnoticed without this check.
    expect(written.features![1]).not.toHaveProperty('geometry')
  })
})

describe('an identify task', () => {
  const states = `${services}/server/rest/services/UnitedStates/MapServer`

  it('encodes its parameters for the service', () => {
    const parameters = new IdentifyParameters()
    expect(parameters.toJson()).toMatchObject({
      layers: 'top',
      imageDisplay: '400,400,96',
      returnGeometry: false,
    })
    // Only layer 3 is expected in the request: 1 is a group, and 2 has a `minScale` of 1000,
    // whereas 10 degrees across 400 pixels is roughly 1:10,000,000.
    const infos = [
      { id: 1, name: 'group', subLayerIds: [2] },
      { id: 2, name: 'a', minScale: 1000 },
      { id: 3, name: 'b' },
    ]
    fill(parameters, {
      layerOption: 'visible',
      layerIds: [1, 2, 3],
      geometry: new Point(1, 2, { wkt: 'x' }),
      mapExtent: new Extent(0, 0, 10, 10.5, 4326),
      dynamicLayerInfos: infos.map((info) => new DynamicLayerInfo(info)),
    })
    const json = parameters.toJson()
    expect(json).toMatchObject({ layers: 'visible:1,2,3', sr: '{"wkt":"x"}', mapExtent: '0,0,10,10.5' })
    // The reference travels in `sr` alone, so it's absent from the geometry.
    expect(JSON.parse(json['geometry'] as string)).toEqual({ x: 1, y: 2 })
    expect(JSON.parse(json['dynamicLayers'] as string)).toEqual([
      { id: 3, source: { type: 'mapLayer', mapLayerId: 3 } },
    ])
    // With the group as the only layer, nothing is left to list, and the parameter is then `[{}]`,
    // neither an empty list nor absent.
    parameters.layerIds = [1]
    expect(parameters.toJson()['dynamicLayers']).toBe('[{}]')
  })

  it('finds the features at a location, on any copy of the world', async () => {
    // The address asks for HTML, but the results are read as data, so the task has to replace `f`.
    const task = new IdentifyTask(`${states}?f=html`)
    const complete = vi.fn()
    task.on('complete', complete)
    // The point lies one turn east of -104.99, at 255.01, and so outside the map's extent until it
    // is normalized.
    const parameters = fill(new IdentifyParameters(), {
      geometry: new Point(-104.99 + 360, 39.74),
      mapExtent: new Extent(-130, 20, -60, 50, 4326),
      tolerance: 3,
      returnGeometry: true,
      layerOption: IdentifyParameters.LAYER_OPTION_ALL,
    })
    const results = await task.execute(parameters)
    expect(complete).toHaveBeenCalledWith({ results })
    const colorado = results.find(({ layerName }) => layerName === 'States')!
    expect(colorado.value).toBe('Colorado')
    expect(colorado.feature.attributes['NAME']).toBe('Colorado')
    expect(colorado.feature.geometry).toMatchObject({ type: 'polygon', spatialReference: { wkid: 4326 } })
    // The same object is used again, so the tolerance, extent and layer option stay as they are.
    parameters.returnGeometry = false
    const [first] = await task.execute(parameters)
    expect(first!.feature.geometry).toBeNull()
    // This point is inside the map's extent but in the open sea, so an empty list is the answer,
    // not an error.
    parameters.geometry = new Point(-70, 25)
    expect(await task.execute(parameters)).toEqual([])
  })
})
