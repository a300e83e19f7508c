import { expect, inject, test } from 'vitest'

const server = inject('services')
const { publisher, viewer } = inject('accounts')
const world = '/server/rest/services/World/MapServer'
const planning = '/server/rest/services/Planning/LandAndBuildings/MapServer'

// biome-ignore lint/suspicious/noExplicitAny: the tests check the contents themselves
type Json = Record<string, any>

async function post(
  path: string,
  parameters: Record<string, string | number | object | boolean> = {},
): Promise<Json> {
  const entries = Object.entries(parameters).map(([name, value]): [string, string] => [
    name,
    typeof value === 'object' ? JSON.stringify(value) : String(value),
  ])
  const body = new URLSearchParams([['f', 'json'], ...entries])
  return (await fetch(server + path, { method: 'POST', body })).json() as Promise<Json>
}

test('every service and layer in the directory returns its description', async () => {
  const hosted = '/demo/server/rest/services'
  const secured: string[] = []
  for (const root of ['/server/rest/services', hosted]) {
    const top = await post(root)
    const folders = await Promise.all(top.folders.map((folder: string) => post(`${root}/${folder}`)))
    for (const { name, type } of [top, ...folders].flatMap(({ services }) => services)) {
      if (!/^(Map|Feature)Server$/.test(type)) continue
      const service = await post(`${root}/${name}/${type}`)
      if (service.error?.code === 499) {
        secured.push(name)
        continue
      }
      expect(service.fullExtent.xmin, name).toBeLessThanOrEqual(service.fullExtent.xmax)
      const { layers, tables } = await post(`${root}/${name}/${type}/layers`)
      for (const layer of [...layers, ...tables]) {
        expect(layer, name).toMatchObject({ id: expect.any(Number), name: expect.any(String) })
        if (layer.geometryType) expect(layer.extent.xmin, layer.name).toBeLessThanOrEqual(layer.extent.xmax)
      }
    }
  }
  expect(secured).toEqual(expect.arrayContaining(['Utilities/WaterNetwork', 'Utilities/WaterRepairs']))
  expect(await post('/server/rest/services/Surveys/MapServer/0')).toMatchObject({ error: { code: 500 } })
  expect(await post('/server/rest/services/Surveys/MapServer/7')).toMatchObject({ error: { code: 404 } })
  expect(await post(`${hosted}/World/MapServer`)).toMatchObject({ error: { code: 404 } })
})

test('groups list their layers, and layers refer to their group', async () => {
  const { layers, tables } = await post(planning)
  expect(layers[0]).toMatchObject({ subLayerIds: [1], parentLayerId: -1 })
  expect(layers[1]).toMatchObject({ subLayerIds: null, parentLayerId: 0 })
  expect(tables).toEqual([{ id: 8, name: 'Inspections' }])
  expect(await post(`${planning}/1`)).toMatchObject({ parentLayer: { id: 0, name: 'Buildings' } })
})

test('secured services respond only to users who have access', async () => {
  const tokenOf = async (account: object) =>
    (await post('/portal/sharing/rest/generateToken', { ...account })).token as string
  const [publisherToken, viewerToken] = [await tokenOf(publisher), await tokenOf(viewer)]
  const [securedService, restrictedService] = ['WaterNetwork', 'WaterRepairs'].map(
    (name) => `/server/rest/services/Utilities/${name}/MapServer`,
  )
  expect(await post(`${securedService}/0/query`, { where: '1=1' })).toMatchObject({ error: { code: 499 } })
  expect(await post(securedService, { token: 'nonsense' })).toMatchObject({ error: { code: 498 } })
  expect((await post(securedService, { token: viewerToken })).layers).toHaveLength(2)
  expect(await post(restrictedService, { token: viewerToken })).toMatchObject({ error: { code: 403 } })
  expect((await post(restrictedService, { token: publisherToken })).layers).toHaveLength(2)
})

test('pages of results follow each other without gaps, in the requested order', async () => {
  const names: string[] = []
  let page: Json
  do {
    page = await post(`${world}/2/query`, {
      where: "CONTINENT = 'Europe'",
      outFields: 'NAME,TOWNS',
      orderByFields: 'TOWNS DESC',
      resultRecordCount: 20,
      resultOffset: names.length,
      returnGeometry: false,
    })
    names.push(...page.features.map(({ attributes }: Json) => attributes.NAME))
  } while (page.exceededTransferLimit)
  const { count } = await post(`${world}/2/query`, { where: "CONTINENT = 'Europe'", returnCountOnly: true })
  expect(new Set(names).size).toBe(count)
  expect(count).toBeGreaterThan(40)
  expect(names).toContain('Norway')

  const { objectIds } = await post(`${world}/0/query`, { where: '1=1', returnIdsOnly: true })
  expect(objectIds.length).toBeGreaterThan(100_000)
  const several = await post(`${world}/0/query`, { objectIds: objectIds.slice(5, 8).join(',') })
  expect(several.features).toHaveLength(3)
})

test('a query by location works in any coordinate system', async () => {
  const findCountries = async (parameters: object) => {
    const response = await post(`${world}/2/query`, {
      outFields: 'NAME',
      returnGeometry: false,
      ...parameters,
    })
    return response.features.map(({ attributes }: Json) => attributes.NAME)
  }
  const vienna = { x: 16.37, y: 48.21, spatialReference: { wkid: 4326 } }
  expect(await findCountries({ geometry: vienna })).toEqual(['Austria'])
  expect(await findCountries({ geometry: '16.37,48.21', inSR: 4326 })).toEqual(['Austria'])
  expect(
    await findCountries({ geometry: vienna, distance: 60, units: 'corvaneSRUnit_Kilometer' }),
  ).toHaveLength(4)

  // On a globe, the long sides of this strip would be curved, and leave out towns that are inside it on the map.
  const corners = '[[-20,50],[-20,52],[60,52],[60,50],[-20,50]]'
  const strip = { geometry: `{"rings":[${corners}]}`, inSR: 4326, returnCountOnly: true }
  const { count } = await post(`${world}/0/query`, strip)
  expect(count).toBeGreaterThan(1000)
  expect((await post(`${world}/0/query`, { ...strip, distance: 1 })).count).toBeGreaterThanOrEqual(count)

  const box = { xmin: 9, ymin: 46, xmax: 17.5, ymax: 49.2 }
  const within = { geometry: box, inSR: 4326, spatialRel: 'corvaneSpatialRelContains' }
  expect(await findCountries(within)).toEqual(expect.arrayContaining(['Austria', 'Liechtenstein']))
  expect(await findCountries(within)).not.toContain('Germany')
  expect(await findCountries({ ...within, geometry: vienna, spatialRel: 'corvaneSpatialRelWithin' })).toEqual(
    ['Austria'],
  )
  expect(await findCountries({ ...within, spatialRel: 'corvaneSpatialRelOverlaps' })).toContain('Germany')
  expect(await post(`${world}/2/query`, { ...within, spatialRel: 'Nearby' })).toMatchObject({
    error: { code: 400 },
  })

  // East of the date line, in the coordinates of a map that was panned there from the west.
  const pastDateLine = {
    geometry: { xmin: 19_500_000, ymin: -2_200_000, xmax: 20_500_000, ymax: -1_800_000 },
  }
  expect(await findCountries(pastDateLine)).toContain('Fiji')
})

test('a detailed line has the same spatial relations as a simple one', async () => {
  // Across all of Europe and back, crossing itself.
  const corners = [
    [-8, 38],
    [30, 60],
    [30, 40],
    [-8, 58],
  ]
  const detailed = corners.slice(1).flatMap(([x, y], index) =>
    Array.from({ length: 1000 }, (_, step) => {
      const [[west, south], fraction] = [corners[index], step / 1000]
      return [west + (x - west) * fraction, south + (y - south) * fraction]
    }),
  )
  const findByLine = async (path: number[][], relation: string) => {
    const line = { geometry: { paths: [path] }, inSR: 3857, spatialRel: `corvaneSpatialRel${relation}` }
    const meters = path.map(([x, y]) => [x * 111_319.5, y * 150_000])
    return post(`${world}/2/query`, { ...line, geometry: { paths: [meters] }, returnIdsOnly: true })
  }
  for (const relation of ['Crosses', 'Touches', 'Within']) {
    const { objectIds } = await findByLine(corners, relation)
    expect(await findByLine([...detailed, corners[3]], relation)).toMatchObject({ objectIds })
    expect(objectIds?.length ?? 0).toBeGreaterThan(relation === 'Crosses' ? 5 : -1)
  }
})

test('geometries have the requested reference system, precision, and level of detail', async () => {
  const austria = { where: "NAME = 'Austria'" }
  const ringsOf = async (parameters: object) =>
    (await post(`${world}/2/query`, { ...austria, ...parameters })).features[0].geometry.rings as number[][][]
  const [ring] = await ringsOf({ outSR: 4326, geometryPrecision: 2 })
  for (const [x, y] of ring) {
    expect(x > 9 && x < 18 && y > 46 && y < 50, `${x} ${y}`).toBe(true)
    expect(Math.round(x * 100) / 100).toBe(x)
  }
  const coarse = await ringsOf({ outSR: 4326, maxAllowableOffset: 0.1 })
  expect(coarse[0].length).toBeLessThan(ring.length / 2)
  expect(coarse[0].length).toBeGreaterThan(3)

  // South Africa has a hole, Norway many islands: outer rings turn clockwise, holes the other way.
  const ringKinds = async (where: string) => {
    const { features } = await post(`${world}/2/query`, { where })
    return features[0].geometry.rings.map((points: number[][]) => {
      const area = points.slice(1).reduce((sum, [x, y], i) => sum + points[i][0] * y - x * points[i][1], 0)
      return area < 0 ? 'outer' : 'hole'
    })
  }
  expect((await ringKinds("NAME = 'South Africa'")).sort()).toEqual(expect.arrayContaining(['hole', 'outer']))
  expect(new Set(await ringKinds("NAME = 'Norway'"))).toEqual(new Set(['outer']))

  const { extent, count } = await post(`${world}/2/query`, {
    ...austria,
    returnExtentOnly: true,
    outSR: 4326,
  })
  expect([count, Math.round(extent.xmin), Math.round(extent.ymax)]).toEqual([1, 10, 49])
})

test('queries return statistics and distinct values', async () => {
  const statistic = (type: string, name?: string) => ({
    statisticType: type,
    onStatisticField: 'TOWNS',
    outStatisticFieldName: name,
  })
  const url = `${world}/2/query`
  const single = await post(url, { outStatistics: [statistic('min'), statistic('max')] })
  expect(Object.keys(single.features[0].attributes)).toEqual(['min_TOWNS', 'max_TOWNS'])
  const grouped = await post(url, {
    outStatistics: ['count', 'sum', 'avg', 'stddev', 'var'].map((type) => statistic(type, `${type}"; x`)),
    groupByFieldsForStatistics: 'CONTINENT',
    orderByFields: 'CONTINENT',
    where: 'TOWNS > 0 AND CONTINENT IS NOT NULL',
  })
  expect(grouped.features.map(({ attributes }: Json) => attributes.CONTINENT)).toEqual([
    'Africa',
    'Antarctica',
    'Asia',
    'Europe',
    'North America',
    'Oceania',
    'South America',
  ])
  const africa = grouped.features[0].attributes
  expect(africa['sum"; x'] / africa['count"; x']).toBeCloseTo(africa['avg"; x'])
  expect(africa['stddev"; x'] ** 2 / africa['var"; x']).toBeCloseTo(1)
  expect(await post(url, { outStatistics: [statistic('median')] })).toMatchObject({ error: { code: 400 } })

  const distinct = await post(url, {
    returnDistinctValues: true,
    outFields: 'CONTINENT',
    where: "CONTINENT LIKE 'A%'",
  })
  expect(distinct.features.map(({ attributes }: Json) => attributes.CONTINENT)).toEqual([
    'Africa',
    'Antarctica',
    'Asia',
  ])
})

test('pages of groups contain each group once, even if many have the same value', async () => {
  const states = new Set()
  for (let resultOffset = 0; resultOffset < 60; resultOffset += 5) {
    const { features } = await post('/server/rest/services/UnitedStates/MapServer/1/query', {
      outStatistics: [{ statisticType: 'count', onStatisticField: 'OBJECTID', outStatisticFieldName: 'N' }],
      groupByFieldsForStatistics: 'STATE_NAME',
      orderByFields: 'N DESC',
      resultRecordCount: 5,
      resultOffset,
    })
    for (const { attributes } of features) states.add(attributes.STATE_NAME)
  }
  expect(states.size).toBe(56)
})

test.each([false, true])(
  'names are sorted alphabetically, even with accents; distinct values: %s',
  async (returnDistinctValues) => {
    const { features } = await post(`${world}/0/query`, {
      returnDistinctValues,
      where: "COUNTRY = 'SE' AND POPULATION > 60000",
      outFields: 'NAME',
      orderByFields: 'NAME',
    })
    const names = features.map(({ attributes }: Json) => attributes.NAME)
    expect(names).toContain('Örebro')
    expect(names).toEqual(names.toSorted(new Intl.Collator('en').compare))
  },
)

test('a query by time finds what happens at that time', async () => {
  const roadwork = '/server/rest/services/Transportation/Traffic/FeatureServer/1'
  const { timeInfo } = await post(roadwork)
  const count = async (time: string) =>
    (await post(`${roadwork}/query`, { time, returnCountOnly: true })).count
  const [first, last] = timeInfo.timeExtent
  const all = await count(`${first},${last}`)
  expect(all).toBe(180)
  const midpoint = (first + last) / 2
  const during = await count(String(midpoint))
  expect(during).toBeGreaterThan(0)
  expect((await count(`null,${midpoint}`)) + (await count(`${midpoint},null`))).toBe(all + during)
})

test('related records are grouped by the record that they belong to', async () => {
  const queryRelated = (layer: number, parameters: object) =>
    post(`${planning}/${layer}/queryRelatedRecords`, { ...parameters })
  const { objectIds } = await post(`${planning}/1/query`, {
    where: "OWNER LIKE '%O''Brien'",
    returnIdsOnly: true,
  })
  const failed = await queryRelated(1, {
    objectIds: objectIds.join(','),
    relationshipId: 0,
    outFields: 'RESULT,BUILDING_NO',
    definitionExpression: "RESULT = 'failed'",
  })
  expect(failed.relatedRecordGroups.length).toBeGreaterThan(10)
  for (const { objectId, relatedRecords } of failed.relatedRecordGroups) {
    expect(objectIds).toContain(objectId)
    expect(new Set(relatedRecords.map(({ attributes }: Json) => attributes.BUILDING_NO)).size).toBe(1)
    expect(relatedRecords[0].attributes.RESULT).toBe('failed')
  }
  const back = await queryRelated(8, { objectIds: '1', relationshipId: 0, outSR: 4326 })
  expect(back.relatedRecordGroups[0].relatedRecords[0].geometry.rings[0][0][0]).toBeCloseTo(-96.7, 0)
  expect(await queryRelated(8, { objectIds: '1', relationshipId: 9 })).toMatchObject({ error: { code: 400 } })
})

test('renderers are created from the values in the records', async () => {
  const generateRenderer = (layer: string, classificationDef: object, where = '') =>
    post(`/server/rest/services/${layer}/generateRenderer`, { classificationDef, where })
  const zones = await generateRenderer('Planning/LandAndBuildings/FeatureServer/7', {
    type: 'uniqueValueDef',
    uniqueValueFields: ['ZONE'],
  })
  expect(zones.uniqueValueInfos.map(({ value }: Json) => value)).toEqual([
    'B-1',
    'B-4',
    'I-1',
    'P',
    'R-2',
    'R-4',
    'R-6',
  ])
  expect(zones.uniqueValueInfos[3]).toMatchObject({
    label: 'Park and open space',
    symbol: { type: 'corvaneSFS' },
  })

  for (const method of ['EqualInterval', 'Quantile', 'NaturalBreaks', 'StandardDeviation']) {
    const { classBreakInfos: classes, minValue } = await generateRenderer(
      'UnitedStates/FeatureServer/1',
      {
        type: 'classBreaksDef',
        classificationField: 'AREA_KM2',
        classificationMethod: `corvaneClassify${method}`,
        breakCount: 4,
      },
      "STATE_NAME = 'Texas'",
    )
    expect(classes.length, method).toBeGreaterThan(3)
    expect(classes[0].classMinValue).toBe(minValue)
    for (const [index, classBreak] of classes.entries()) {
      expect(classBreak.classMaxValue, method).toBeGreaterThan(classBreak.classMinValue)
      if (index) expect(classBreak.classMinValue).toBe(classes[index - 1].classMaxValue)
    }
  }
  expect(
    await generateRenderer('World/MapServer/0', { type: 'classBreaksDef', classificationField: 'NAME' }),
  ).toMatchObject({
    error: { code: 400 },
  })
})
