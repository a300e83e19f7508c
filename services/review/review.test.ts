import { expect, inject, test } from 'vitest'

const server = `${inject('services')}/server/rest/services`
const service = `${server}/DataReview/MapServer`
const extension = `${service}/exts/Vettra`

// biome-ignore lint/suspicious/noExplicitAny: the tests check the contents themselves
type Json = Record<string, any>

async function post(url: string, parameters: Record<string, unknown> = {}): Promise<Json> {
  const entries = Object.entries(parameters).map(([name, value]): [string, string] => [
    name,
    typeof value === 'string' ? value : JSON.stringify(value),
  ])
  const response = await fetch(url, { method: 'POST', body: new URLSearchParams(entries) })
  return response.json() as Promise<Json>
}

const filters = (...filtersArray: object[]) => ({ filtersArray: { filtersArray } })
const attributeFilter = (fieldName: string, fieldValue?: unknown) => ({
  singleAttributeFilter: [{ fieldName, fieldValue }],
})
const wgs84 = { wkid: 4326 }
const box = (west: number, south: number, east: number, north: number) => ({
  rings: [
    [
      [west, south],
      [west, north],
      [east, north],
      [east, south],
      [west, south],
    ],
  ],
  spatialReference: wgs84,
})

/** Returns the counts by value. */
async function countBy(field: string, parameters = {}): Promise<Record<string, number>> {
  const { dashboardResults } = await post(
    `${extension}/Dashboard/reviewerResultsBy/${field}/filter`,
    parameters,
  )
  return Object.fromEntries(
    dashboardResults.map(({ fieldValue, count }: Json) => [fieldValue, count]),
  ) as Record<string, number>
}

const sum = (counts: Record<string, number>) => Object.values(counts).reduce((all, one) => all + one, 0)

// Outside the town, where there are no other reports.
const locations: [kind: string, layer: number, geometry: object][] = [
  ['a point', 0, { x: -96.5, y: 40.6, spatialReference: wgs84 }],
  [
    'a line',
    1,
    {
      paths: [
        [
          [-96.5, 40.6],
          [-96.49, 40.61],
        ],
      ],
      spatialReference: wgs84,
    },
  ],
  ['an area', 2, box(-96.5, 40.6, -96.49, 40.61)],
]

test.each(locations)(
  'a report about %s is immediately included in counts, layers, and identify results',
  async (_, layer, geometry) => {
    const notes = `Isn't there ${Math.random()}`
    const ownFilter = filters(attributeFilter('notes', notes))
    const reviewerAttributes = {
      sessionId: 2,
      severity: '4',
      resourceName: 'Hydrants',
      reviewStatus: 'Missing Feature(s)',
      notes,
      subtype: '',
      lifecycleStatus: 1,
      reviewTechnician: 'Bo',
    }
    const result = await post(`${extension}/ReviewerResults/writeResult`, { reviewerAttributes, geometry })
    expect(result).toEqual({ result: 'success', messages: [] })
    expect(await countBy('severity', ownFilter)).toEqual({ 4: 1 })
    expect(await countBy('featureobjectclass', ownFilter)).toEqual({ Hydrants: 1 })
    const { whereClause } = await post(`${extension}/ReviewerResults/getLayerDefinition`, ownFilter)
    const counts = [0, 1, 2].map(async (id) => {
      return (await post(`${service}/${id}/query`, { where: whereClause, returnCountOnly: 'true' })).count
    })
    expect(await Promise.all(counts)).toEqual([0, 1, 2].map((id) => Number(id === layer)))
    const { results } = await post(`${service}/identify`, {
      geometry: '-96.5,40.6',
      geometryType: 'corvaneGeometryPoint',
      sr: '4326',
      tolerance: '3',
      mapExtent: '-96.51,40.59,-96.48,40.62',
      imageDisplay: '400,400,96',
      layers: `all:${layer}`,
    })
    expect(JSON.stringify(results)).toContain(notes)

    // Only certain changes of the status are allowed.
    const setStatus = (lifecycleStatus: number) =>
      post(`${extension}/ReviewerResults/updateLifecycleStatus`, {
        sessionId: 2,
        lifecycleStatus,
        technicianName: 'Ann',
        ...ownFilter,
      })
    expect((await setStatus(4)).updateResults).toMatchObject([
      { success: false, description: 'The status can\'t change from "Reviewed" to "Acceptable".' },
    ])
    expect((await setStatus(2)).updateResults).toMatchObject([{ success: true }])
    expect((await setStatus(4)).updateResults).toMatchObject([{ success: true }])
    expect((await setStatus(6)).updateResults).toMatchObject([{ success: true }])
    const { features, fieldAliases } = await post(`${extension}/ReviewerResults/getResults`, ownFilter)
    expect(fieldAliases.lifecyclephase).toBe('Phase')
    expect(features).toMatchObject([
      {
        attributes: {
          lifecyclestatus: 6,
          lifecyclephase: 2,
          sessionid: 2,
          // The name of the original reviewer is preserved.
          reviewtechnician: 'Bo',
          verificationtechnician: 'Ann',
        },
      },
    ])
  },
)

test('reports can be counted by session, by value, and by area', async () => {
  // Only counts reports from before the tests, because other tests add some at the same time.
  const fieldValue = { minFieldValue: '2025-01-01', maxFieldValue: '2026-01-01' }
  const beforeTests = { rangeAttributeFilter: [{ fieldName: 'reviewdateutc', fieldValue }] }
  const all = await countBy('severity', filters(beforeTests))
  const bySession = await countBy('sessionid', filters(beforeTests))
  expect(sum(bySession)).toBe(sum(all))
  expect(sum(await countBy('severity', filters(beforeTests, attributeFilter('SESSIONID', 3))))).toBe(
    bySession[3],
  )
  const listed = filters(beforeTests, {
    listAttributeFilter: [{ fieldName: 'severity', fieldValue: [1, 2] }],
  })
  const { 1: severity1, 2: severity2 } = all
  expect(await countBy('severity', listed)).toEqual({ 1: severity1, 2: severity2 })
  const range = { fieldName: 'severity', fieldValue: { minFieldValue: 1, maxFieldValue: 2 } }
  const response = await post(
    `${extension}/Dashboard/reviewerResultsBy/SEVERITY/filter`,
    filters({ rangeAttributeFilter: [range] }),
  )
  expect(response).toMatchObject({
    fieldName: 'severity',
    dashboardResults: [{ fieldValue: 1 }, { fieldValue: 2 }],
    filters: [{ rangeAttributeFilter: [{ fieldName: 'severity', minValue: 1, maxValue: 2 }] }],
  })
  const withoutGroup = (await countBy('batchjobcheckgroup', filters(beforeTests)))['<Null>']
  expect(
    sum(await countBy('severity', filters(beforeTests, attributeFilter('batchjobcheckgroup', '<Null>')))),
  ).toBe(withoutGroup)

  const center = filters(beforeTests, { spatialFilter: [box(-96.71, 40.81, -96.7, 40.82)] })
  const inCenter = sum(await countBy('severity', center))
  expect(inCenter).toBeGreaterThan(0)
  expect(inCenter).toBeLessThan(sum(all))
  const { whereClause } = await post(`${extension}/ReviewerResults/getLayerDefinition`, center)
  const found = await Promise.all(
    [0, 1, 2].map((id) => post(`${service}/${id}/query`, { where: whereClause, returnCountOnly: 'true' })),
  )
  expect(found.reduce((total, { count }) => total + count, 0)).toBe(inCenter)
})

test('invalid reports are refused with a reason, and invalid requests with an error', async () => {
  const notes = `Refused ${Math.random()}`
  const write = (values: object, geometry: object | null = locations[0][2]) =>
    post(`${extension}/ReviewerResults/writeResult`, { reviewerAttributes: { notes, ...values }, geometry })
  const refused: [given: object, reason: RegExp, geometry?: object | null][] = [
    [{ severity: 6 }, /between 1 and 5/],
    [{ sessionId: 99 }, /no session 99/],
    [{ lifecycleStatus: 5 }, /can't be "5"/],
    [{}, /no location/, null],
    [{}, /points, lines and areas/, { points: [[0, 0]] }],
  ]
  for (const [values, reason, geometry] of refused) {
    const { result, messages } = await write(values, geometry)
    expect([result, messages.join()]).toEqual(['error', expect.stringMatching(reason)])
  }
  const attributes = encodeURIComponent(JSON.stringify({ notes }))
  const report = `${extension}/ReviewerResults/writeResult?reviewerAttributes=${attributes}&geometry={"x":0,"y":0}`
  expect(await (await fetch(report)).json()).toMatchObject({ error: { code: 405 } })
  const invalidRequests = [
    countBy('severity) FROM x; --'.replaceAll(' ', '%20')),
    countBy('severity', filters(attributeFilter('1=1) OR (severity', 1))),
    countBy('severity', filters(attributeFilter('severity', "1'); DROP TABLE review_points; --"))),
    countBy('severity', { filtersArray: '{"filtersArray":[null]}' }),
    countBy('severity', { filtersArray: '{"filtersArray":[{"spatialFilter":[{}]}]}' }),
  ]
  // An error contains no counts, so `countBy` fails.
  for (const { status } of await Promise.allSettled(invalidRequests)) expect(status).toBe('rejected')
  expect(await post(`${server}/World/MapServer/exts/Vettra/Dashboard`)).toMatchObject({
    error: { code: 404 },
  })
  expect(await countBy('sessionid', filters(attributeFilter('notes', notes)))).toEqual({})
})

test('a session is created with a name', async () => {
  const sessionName = `Round ${Math.random()}`
  const { sessionAttributes } = await post(`${extension}/Utilities/createReviewerSession`, { sessionName })
  expect(sessionAttributes).toMatchObject({ sessionName, sessionId: expect.any(Number) })
  const listed = await post(`${extension}/Utilities/getReviewerSessions`)
  expect(listed.sessionAttributes).toContainEqual(sessionAttributes)
  expect(await post(`${extension}/Utilities/createReviewerSession`)).toMatchObject({ error: { code: 400 } })
})
