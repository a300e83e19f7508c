import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import Extent from '../geometry/Extent'
import Point from '../geometry/Point'
import Polyline from '../geometry/Polyline'
import Graphic from '../graphic'
import ImageParameters from '../layers/ImageParameters'
import SpatialReference from '../SpatialReference'
import DataFile from './DataFile'
import GPDate from './Date'
import FeatureSet from './FeatureSet'
import Geoprocessor from './Geoprocessor'
import { formatDate } from './geoprocessing/datePattern'
import JobInfo from './JobInfo'
import LinearUnit from './LinearUnit'
import RasterData from './RasterData'

const serviceUrl = 'https://tools.example/rest/services/Work/GPServer/Dig'
let tool: Geoprocessor
/** The requests to the service, and its next responses for each operation. */
let requests: { path: string; content: Record<string, string> }[]
let responses: Record<string, object[]>

beforeEach(() => {
  tool = new Geoprocessor(`${serviceUrl}?key=1`)
  tool.updateDelay = 1
  requests = []
  responses = {}
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    const url = new URL(String(input))
    const path = url.href.replace(serviceUrl, '').replace(/\?.*/, '')
    const content = [...url.searchParams, ...((init?.body as URLSearchParams) ?? [])]
    requests.push({ path, content: Object.fromEntries(content) })
    if (path === '/jobs/j1') await new Promise((resolve) => setTimeout(resolve, 20))
    const response = responses[path]?.shift() ?? { error: { code: 404, message: 'Nothing there.' } }
    return Response.json(response)
  })
})
afterEach(() => vi.restoreAllMocks())

const job = (jobStatus: string) => ({ jobId: 'j1', jobStatus: `corvaneJob${jobStatus}` })

describe('parameters and results of a tool', () => {
  it('parameters are encoded for the service, with normalized geometries', async () => {
    responses['/execute'] = [{ results: [], messages: [] }]
    tool.setOutSpatialReference(new SpatialReference(102100))
    const places = new FeatureSet()
    places.features = [new Graphic(new Point(190, 10), null, { name: 'a' })]
    const parameters = {
      none: null,
      count: 0,
      when: new Date(5),
      days: [new Date(1), new Date(2)],
      far: new LinearUnit({ distance: 0, units: 'corvaneMiles' }),
      places,
      both: [places, places],
    }
    const before = { ...parameters }
    await tool.execute(parameters)
    expect(parameters).toEqual(before)
    const { none, places: sent, both, ...rest } = requests[0]!.content
    expect(none).toBeUndefined()
    expect(rest).toEqual({
      key: '1',
      f: 'json',
      'env:outSR': '102100',
      count: '0',
      when: '5',
      days: '[1,2]',
      far: '{"units":"corvaneMiles"}',
    })
    expect(JSON.parse(sent!).features[0].geometry.x).toBe(-170)
    expect(JSON.parse(both!)).toEqual([JSON.parse(sent!), JSON.parse(sent!)])
    expect(places.features[0]!.geometry).toMatchObject({ x: 190 })
    const line = new Polyline({
      paths: [
        [
          [170, 0],
          [190, 0],
        ],
      ],
    })
    responses['/execute'] = [{ results: [], messages: [] }]
    await tool.execute({ line, 'env:outSR': 4326 })
    expect(requests[1]!.content['env:outSR']).toBe('4326')
    expect(JSON.parse(requests[1]!.content['line']!).paths).toHaveLength(2)
  })

  it('results are converted to objects of their types', async () => {
    const result = (dataType: string, value: unknown) => ({ paramName: 'x', dataType, value })
    const date = 'Tue Jan 05 10:00:00 PST 2021'
    responses['/execute'] = [
      {
        results: [
          result('GPString', 'a'),
          result('GPLinearUnit', { distance: 2, units: 'corvaneMiles' }),
          result('GPDataFile', { url: 'http://a.example/file' }),
          result('GPDate', 5),
          result('GPDate', date),
          result('GPRasterDataLayer', { mapImage: { href: 'http://a.example/map' } }),
          result('GPRasterData', { url: 'http://a.example/raster', format: 'tif' }),
          result('GPMultiValue:GPLinearUnit', [{ distance: 1 }]),
          result('GPFeatureRecordSetLayer', { features: [{ attributes: { a: 1 } }] }),
          result('GPDream', 'x'),
        ],
        messages: [{ type: 'corvaneJobMessageTypeWarning', description: 'Careful.' }],
      },
    ]
    const consoleError = vi.spyOn(console, 'error').mockReturnValue()
    const complete = vi.fn()
    const results = await tool.execute({}, complete)
    const values = results.map((result) => result?.value)
    expect(values.slice(0, 4)).toEqual(['a', expect.any(LinearUnit), expect.any(DataFile), new Date(5)])
    expect((values[4] as GPDate).date).toEqual(new Date('2021-01-05T18:00:00Z'))
    expect(values.slice(5)).toEqual([
      expect.objectContaining({ href: 'http://a.example/map' }),
      expect.any(RasterData),
      [expect.objectContaining({ distance: 1 })],
      expect.any(FeatureSet),
      undefined,
    ])
    expect(results.at(-1)).toBeNull()
    expect(consoleError).toHaveBeenCalledOnce()
    expect(complete).toHaveBeenCalledWith(results, [expect.objectContaining({ description: 'Careful.' })])
    responses['/execute'] = [{ results: [] }]
    await expect(tool.execute({})).rejects.toThrow('can’t be read')
  })

  it('dates are read and written with English names', () => {
    const moment = new Date('2021-03-05T18:04:09Z')
    expect(new GPDate({ date: 'Fri Mar 05 18:04:09 UTC 2021' })).toMatchObject({ date: moment })
    expect(new GPDate({ date: 'Fri Mar 05 19:04:09 CET 2021' })).toMatchObject({ date: moment })
    expect(Object.assign(new GPDate(), { date: moment }).toJson()).toEqual({
      date: 'Fri Mar 05 18:04:09 UTC 2021',
      format: 'EEE MMM dd HH:mm:ss zzz yyyy',
    })
    // The tests' browser uses the time zone of New York.
    for (const [pattern, text] of [
      ['yyyy-MM-dd HH:mm:ss', '2021-03-05 13:04:09'],
      ["EEEE, d MMMM yy 'at' h:mm:ss a", 'Friday, 5 March 21 at 1:04:09 PM'],
      ["yyyy-MM-dd'T'HH:mm:ssZ", '2021-03-05T18:04:09+0000'],
    ] as const) {
      expect(formatDate(moment, pattern)).toBe(text)
      if (pattern.includes('yyyy')) expect(new GPDate({ date: text, format: pattern }).date).toEqual(moment)
    }
  })
})

describe('a job', () => {
  it('reports its status until it has ended, even if it was canceled', async () => {
    responses['/submitJob'] = [job('Submitted')]
    responses['/jobs/j1'] = [job('Executing'), job('Cancelling')]
    const log: string[] = []
    const record = (source: string) => (info: JobInfo) => log.push(`${source} ${info.jobStatus.slice(10)}`)
    tool.on('status-update', ({ jobInfo }) => record('event')(jobInfo))
    tool.on('job-complete', ({ jobInfo }) => record('complete')(jobInfo))
    const finalInfo = await tool.submitJob({ a: 1 }, record('callback'), record('status'))
    expect(finalInfo.jobStatus).toBe(JobInfo.STATUS_CANCELLING)
    expect(log).toEqual([
      ...['event Submitted', 'status Submitted', 'event Executing', 'status Executing'],
      ...['event Cancelling', 'status Cancelling', 'complete Cancelling', 'callback Cancelling'],
    ])
  })

  it('requests no more status updates once these are canceled, even while a response is pending', async () => {
    for (const stop of [
      () => tool.cancelJobStatusUpdates('j1'),
      (running: { cancel(): void }) => running.cancel(),
    ]) {
      responses = { '/submitJob': [job('Submitted')], '/jobs/j1': [job('Executing'), job('Succeeded')] }
      requests = []
      const [complete, status, failed] = [vi.fn(), vi.fn(), vi.fn()]
      const running = tool.submitJob({}, complete, status, failed)
      const ended = expect(running).rejects.toMatchObject({ name: 'AbortError' })
      await vi.waitUntil(() => requests.length === 2, { interval: 1 })
      stop(running)
      await ended
      await new Promise((resolve) => setTimeout(resolve, 50))
      expect(requests).toHaveLength(2)
      expect(status).toHaveBeenCalledOnce()
      expect(complete).not.toHaveBeenCalled()
      expect(failed).not.toHaveBeenCalled()
    }
  })

  it('fails if the service returns an error or an unreadable response', async () => {
    responses['/submitJob'] = [job('Submitted'), {}]
    const failed = vi.fn()
    await expect(tool.submitJob({}, null, null, failed)).rejects.toThrow('Nothing there.')
    expect(failed).toHaveBeenCalledOnce()
    await expect(tool.submitJob({})).rejects.toThrow('can’t be read')
  })

  it('survives a short interruption of the connection, but not a long one', async () => {
    const respond = vi.mocked(fetch).getMockImplementation()!
    const disconnect = () => vi.mocked(fetch).mockRejectedValueOnce(new TypeError('Failed to fetch'))
    responses = { '/submitJob': [job('Submitted'), job('Submitted')], '/jobs/j1': [job('Succeeded')] }
    vi.mocked(fetch).mockImplementationOnce(respond)
    disconnect().mockResolvedValueOnce(new Response('Bad gateway', { status: 502 }))
    expect(await tool.submitJob({})).toMatchObject(job('Succeeded'))
    // The request for a job's result is also repeated after an interruption.
    responses['/jobs/j1/results/Hole'] = [{ paramName: 'Hole', dataType: 'GPLong', value: 3 }]
    disconnect().mockResolvedValueOnce(Response.json({ error: { code: 500, message: 'Resting.' } }))
    expect(await tool.getResultData('j1', 'Hole')).toMatchObject({ value: 3 })
    tool.retryTimeout = -1
    // While the browser is offline, it can't tell whether the service works.
    responses['/submitJob'] = [job('Submitted'), job('Submitted')]
    responses['/jobs/j1'] = [job('Succeeded')]
    const onLine = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
    vi.mocked(fetch).mockImplementationOnce(respond)
    disconnect()
    expect(await tool.submitJob({})).toMatchObject(job('Succeeded'))
    onLine.mockRestore()
    vi.mocked(fetch).mockImplementationOnce(respond)
    disconnect()
    await expect(tool.submitJob({})).rejects.toThrow('can’t be reached')
  })

  it('returns its results as data and as layers', async () => {
    responses['/jobs/j1/results/Hole'] = [{ paramName: 'Hole', dataType: 'GPLong', value: 3 }]
    expect(await tool.getResultData('j1', 'Hole')).toMatchObject({ value: 3 })
    expect(requests[0]!.content).toEqual({ key: '1', f: 'json', returnType: 'data' })
    const bbox = new Extent(0, 0, 10, 10, 102100)
    const listener = vi.fn()
    tool.on('get-result-image-layer-complete', listener)
    const layer = tool.getResultImageLayer('j1', 'Hole', new ImageParameters({ bbox }))
    expect(listener).toHaveBeenCalledWith({ layer })
    expect(layer).toMatchObject({ loaded: true, fullExtent: bbox })
    const imageUrl = await new Promise<string | null>((resolve) => layer.getImageUrl(bbox, 20, 30, resolve))
    const { searchParams, pathname } = new URL(imageUrl!)
    expect(pathname).toMatch(/Dig\/jobs\/j1\/results\/Hole$/)
    expect(Object.fromEntries(searchParams)).toMatchObject({
      key: '1',
      f: 'image',
      bboxSR: '102100',
      size: '20,30',
    })
    const all = tool.getResultImageLayer('j1', null, null)
    expect(all.url).toBe('https://tools.example/rest/services/Work/MapServer/jobs/j1?key=1')
  })
})
