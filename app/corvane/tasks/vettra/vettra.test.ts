import { afterEach, beforeEach, describe, expect, inject, it, vi } from 'vitest'
import Extent from '../../geometry/Extent'
import Point from '../../geometry/Point'
import Polygon from '../../geometry/Polygon'
import DashboardResult from './DashboardResult'
import DashboardTask from './DashboardTask'
import ReviewerAttributes from './ReviewerAttributes'
import ReviewerFilters from './ReviewerFilters'
import ReviewerLifecycle from './ReviewerLifecycle'
import ReviewerResultsTask from './ReviewerResultsTask'
import ReviewerSession from './ReviewerSession'

const extension = `${inject('services')}/server/rest/services/DataReview/MapServer/exts/Vettra`
const square = Polygon.fromExtent(new Extent(-96.71, 40.8, -96.69, 40.82, { wkid: 4326 }))

describe('with a service', () => {
  const results = new ReviewerResultsTask(extension)
  const dashboard = new DashboardTask(extension)

  it('a report is written and counted', async () => {
    const notes = `& it's gone? ${Math.random()}`
    const record = Object.assign(new ReviewerAttributes(), { severity: '2', resourceName: 'Signs', notes })
    const written = vi.fn()
    results.on('write-result-complete', written)
    const point = new Point({ x: -96.7, y: 40.81, spatialReference: { wkid: 4326 } })
    expect(await results.writeResult(record, point)).toEqual({ success: true })
    expect(written).toHaveBeenCalledExactlyOnceWith({ success: true })
    const filters = new ReviewerFilters()
    filters.addAttributeFilter('NOTES', notes)
    filters.addSpatialFilter(square)
    const { dashboardResult } = await dashboard.getDashboardResults('FEATUREOBJECTCLASS', filters)
    expect(dashboardResult).toMatchObject({ fieldValues: ['Signs'], counts: [1] })
    expect(dashboardResult.filters?.getCount()).toBe(2)
    const { featureEditResults } = await results.updateLifecycleStatus(1, 2, 'Ann', filters)
    expect(featureEditResults).toMatchObject([{ success: true }])
    const { featureSet } = await results.getResults({ toJSON: () => '{}' }, filters)
    expect(featureSet.features[0]!.attributes).toMatchObject({ notes, severity: 2, lifecyclestatus: 2 })
    record.severity = '9'
    await expect(results.writeResult(record, point)).rejects.toMatchObject({
      code: 'error',
      message: expect.stringContaining('between 1 and 5'),
    })
  })

  it('reads sessions, fields, and the names of statuses', async () => {
    const { reviewerSessions } = await dashboard.getReviewerSessions()
    expect(String(reviewerSessions[0])).toBe('Session 1 : Citizen Reports')
    const { fieldNames } = await dashboard.getDashboardFieldNames()
    expect(fieldNames).toContain('severity')
    const { lifecycleStatusStrings } = await dashboard.getLifecycleStatusStrings()
    expect([lifecycleStatusStrings[3], lifecycleStatusStrings[5]]).toEqual(['Mark As Exception', undefined])
    const { whereClause } = await results.getLayerDefinition()
    expect(whereClause).toBe('')
  })
})

describe('responses from the service', () => {
  let response: object
  const onRequest = vi.fn()
  beforeEach(() => {
    vi.spyOn(window, 'fetch').mockImplementation(async (input, init) => {
      const url = new URL(String(input instanceof Request ? input.url : input))
      onRequest(url.pathname + url.search, String(init?.body ?? ''))
      return Response.json(response)
    })
  })
  afterEach(() => {
    vi.restoreAllMocks()
    onRequest.mockClear()
  })

  it('requests include the parameters in the URL of the task, whatever characters they contain', async () => {
    const task = new DashboardTask('http://a.example/x/EXTS/y/MapServer/exts/X/?token=a%26b%3D1')
    expect(task.getReviewerMapServerUrl()).toBe('http://a.example/x/EXTS/y/MapServer?token=a%26b%3D1')
    expect(task._url).toBe('http://a.example/x/EXTS/y/MapServer/exts/X')
    expect(new DashboardTask('/exts/X').getReviewerMapServerUrl()).toBe(null)
    response = { fieldName: 'a/b?', dashboardResults: [] }
    await task.getDashboardResults('a/b?')
    const [url] = onRequest.mock.lastCall as [string]
    expect(url).toContain('/MapServer/exts/X/Dashboard/reviewerResultsBy/a%2Fb%3F?')
    expect(new URLSearchParams(url.split('?')[1]).get('token')).toBe('a&b=1')
  })

  const record = new ReviewerAttributes()
  const point = new Point(0, 0)
  const task = new ReviewerResultsTask('http://a.example/MapServer/exts/X')
  const unexpected = { message: 'Unexpected response received from server', code: 500 }
  it.each<[string, object, () => Promise<unknown>, object]>([
    ['a response without sessions', {}, () => task.getReviewerSessions(), unexpected],
    ['a response without a result', {}, () => task.writeResult(record, point), unexpected],
    ['an unknown result', { result: 'perhaps' }, () => task.writeResult(record, point), unexpected],
    [
      'an error message',
      { result: 'error', messages: 'Full' },
      () => task.writeResult(record, point),
      { message: 'Full', code: 'error' },
    ],
    [
      'a response without aliases',
      { features: [], fields: [] },
      () => task.getBatchRunDetails([1]),
      unexpected,
    ],
    [
      'an error response',
      { error: { code: 3, message: 'No' } },
      () => task.getCustomFieldNames(),
      { code: 3 },
    ],
  ])('%s is a failure, and is reported once', async (_, json, run, failure) => {
    response = json
    const onError = vi.fn()
    const handle = task.on('error', onError)
    await expect(run()).rejects.toMatchObject(failure)
    expect(onError).toHaveBeenCalledOnce()
    handle.remove()
  })

  it('a response without fields to count by is a failure', async () => {
    response = {}
    const dashboard = new DashboardTask('http://a.example/MapServer/exts/X')
    await expect(dashboard.getDashboardFieldNames()).rejects.toMatchObject(unexpected)
  })

  it('a response without updated reports is not a failure', async () => {
    response = {}
    const changed = await task.updateLifecycleStatus(1, 2, '', new ReviewerFilters())
    expect(changed).toEqual({ featureEditResults: [] })
  })

  it('a report counts as written even if a listener fails', async () => {
    response = { result: 'success' }
    const error = vi.spyOn(console, 'error').mockImplementation(() => undefined)
    const newTask = new ReviewerResultsTask('http://a.example/MapServer/exts/X')
    newTask.onWriteResultComplete = () => {
      throw new Error('deaf')
    }
    expect(await newTask.writeResult(record, point)).toEqual({ success: true })
    expect(error).toHaveBeenCalled()
  })

  it("custom fields don't include the fields that every report has", async () => {
    const names = ['SESSIONID', 'severity', 'SEVERITY', 'CHECKTITLE', 'DISTRICT']
    response = { reviewerResultsBy: names.map((name) => ({ name })) }
    expect(await task.getCustomFieldNames()).toEqual({ customFieldNames: ['severity', 'DISTRICT'] })
  })
})

it('records are written with only the values that are set', () => {
  const record = new ReviewerAttributes()
  expect(record.toJSON()).toBe('{"subtype":""}')
  Object.assign(record, { lifecycleStatus: 1, severity: '5', sessionId: 1, resourceName: 'Roads', notes: '' })
  expect(record.toJSON()).toBe(
    '{"sessionId":1,"severity":"5","resourceName":"Roads","notes":"","subtype":"","lifecycleStatus":1}',
  )
  expect([String(new ReviewerSession()), String(new ReviewerSession(3, 'Roads'))]).toEqual([
    '',
    'Session 3 : Roads',
  ])
  const counts = Object.assign(new DashboardResult(), { fieldValues: [1, 5], counts: [4, 2] })
  expect([counts.getCount(5), counts.getCount('5'), counts.getCount(3)]).toEqual([2, 0, 0])
  counts.counts.pop()
  expect(counts.getCount(1)).toBe(0)
})

it('filters are grouped by type, whatever order they were added in', () => {
  const filters = new ReviewerFilters()
  expect([filters.getCount(), filters.toJSON()]).toEqual([0, ''])
  filters.addSpatialFilter(square)
  for (const other of [null, new Point(1, 2), square.getExtent()]) filters.addSpatialFilter(other)
  filters.addRangeFilter('A', 1, 2)
  filters.addAttributeFilter('B', [3])
  filters.addAttributeFilter('C', [])
  filters.addAttributeFilter('D', [4, 5])
  const copy = new ReviewerFilters()
  expect([copy.addReviewerFilters(null), copy.addReviewerFilters(filters)]).toEqual([0, 5])
  expect(JSON.parse(copy.toJSON())).toEqual({
    filtersArray: [
      { singleAttributeFilter: [{ fieldName: 'B', fieldValue: 3 }, { fieldName: 'C' }] },
      { listAttributeFilter: [{ fieldName: 'D', fieldValue: [4, 5] }] },
      { rangeAttributeFilter: [{ fieldName: 'A', fieldValue: { minFieldValue: 1, maxFieldValue: 2 } }] },
      { spatialFilter: [{ rings: square.rings, spatialReference: { wkid: 4326 } }] },
    ],
  })
})

describe('the life cycle', () => {
  const { REVIEWED, RESOLVED, MARK_AS_EXCPETION, ACCEPTABLE, UNACCEPTABLE, EXCEPTION } = ReviewerLifecycle
  const { UNKNOWN, NEW, PASSED, FAILED } = ReviewerLifecycle
  it.each([
    [[REVIEWED], [RESOLVED, MARK_AS_EXCPETION], 6],
    [[NEW, UNKNOWN], [PASSED, FAILED], 6],
    [[RESOLVED, MARK_AS_EXCPETION], [UNACCEPTABLE], 4],
    [[MARK_AS_EXCPETION, 5, 8], [EXCEPTION, UNACCEPTABLE], 2],
  ])(
    'returns the next statuses after %j, and the phase that follows those',
    (status, nextLifecycleStatus, nextLifecyclePhase) => {
      expect(ReviewerLifecycle.getLifecycleInfo(status)).toEqual({ nextLifecycleStatus, nextLifecyclePhase })
    },
  )

  it('returns the names of statuses and phases, or null if there are none', () => {
    const { getLifecycleInfo, getCurrentLifecyclePhase: phaseOf } = ReviewerLifecycle
    expect([[PASSED, FAILED], [], [99], null].map((list) => getLifecycleInfo(list))).toEqual(
      Array(4).fill(null),
    )
    expect([7, NEW, MARK_AS_EXCPETION, ACCEPTABLE].map(phaseOf)).toEqual([
      null,
      'Review',
      'Correction',
      'Verification',
    ])
    expect([5, '3', '', 'Other'].map(ReviewerLifecycle.toLifecycleStatusString)).toEqual([
      null,
      'Mark As Exception',
      null,
      null,
    ])
    expect([4, '6', 3].map(ReviewerLifecycle.toLifecyclePhaseString)).toEqual([
      'Correction',
      'Verification',
      null,
    ])
  })
})
