import { setTimeout as wait } from 'node:timers/promises'
import { expect, inject, test } from 'vitest'
import ServiceFault from '../ServiceFault'
import Jobs, { type Job } from './Jobs'

const root = inject('services')
const services = `${root}/server/rest/services`
const buildings = `${services}/Planning/Nearby/GPServer/FindBuildings`
const printing = `${services}/Planning/Printing/GPServer/Export%20Web%20Map`
const point = { x: -96.7, y: 40.81, spatialReference: { wkid: 4326 } }
const Places = JSON.stringify({ features: [{ geometry: point }] })

// biome-ignore lint/suspicious/noExplicitAny: responses have many shapes, and the tests check their contents
type Json = any

async function post(url: string, parameters: Record<string, string> = {}): Promise<Json> {
  const body = new URLSearchParams({ f: 'json', ...parameters })
  return (await fetch(url, { method: 'POST', body })).json()
}

/** Waits until a job has ended. */
async function waitForJob(task: string, { jobId }: Json): Promise<Json> {
  for (;;) {
    const job = await post(`${task}/jobs/${jobId}`)
    if (!/Submitted|Executing|Cancelling/.test(job.jobStatus)) return job
    await wait(50)
  }
}

test('a job reports its progress, and has the same results as a direct request', async () => {
  const submitted = await post(`${buildings}/submitJob`, { Places })
  expect(submitted).toMatchObject({
    jobId: expect.any(String),
    jobStatus: expect.stringMatching(/^corvaneJob/),
  })
  const job = await waitForJob(buildings, submitted)
  expect(job.jobStatus).toBe('corvaneJobSucceeded')
  expect(job.messages[0].description).toBe('Searching within 200 m of the locations.')
  const { results } = await post(`${buildings}/execute`, { Places })
  for (const result of results) {
    expect(await post(`${buildings}/jobs/${job.jobId}/results/${result.paramName}`)).toEqual(result)
  }
  const [found, , count] = results
  expect(found.value.features).toHaveLength(count.value)
  expect(count.value).toBeGreaterThan(20)
})

test('a result can be shown as an image, and all results of a job as a map service', async () => {
  const { jobId } = await waitForJob(buildings, await post(`${buildings}/submitJob`, { Places }))
  const service = `${services}/Planning/Nearby/MapServer/jobs/${jobId}`
  const { layers, fullExtent } = await post(service)
  expect(layers.map(({ name }: Json) => name)).toEqual(['Buildings', 'Search area'])
  const { xmin, ymin, xmax, ymax } = fullExtent
  const view = { bbox: [xmin, ymin, xmax, ymax].join(), bboxSR: '102100', size: '200,200' }
  const { value } = await post(`${buildings}/jobs/${jobId}/results/Reach`, view)
  expect(value.mapImage).toMatchObject({ width: 200, height: 200, href: expect.stringMatching(/png$/) })
  // To zoom to a result, clients request only its extent.
  const fullView = await post(`${buildings}/jobs/${jobId}/results/Reach`, { imageSR: '102100' })
  const { extent } = fullView.value.mapImage
  expect((extent.xmin + extent.xmax) / 2).toBeCloseTo(point.x * 111_319.490793, 0)
  const image = { ...view, f: 'image', bbox: JSON.stringify(fullExtent) }
  for (const url of [`${buildings}/jobs/${jobId}/results/Reach`, `${service}/export`, value.mapImage.href]) {
    const response = await fetch(`${url}?${new URLSearchParams(image)}`)
    expect(response.headers.get('content-type')).toBe('image/png')
  }
})

test('a task describes the features that it accepts and returns', async () => {
  const { parameters } = await post(buildings)
  const kinds = parameters.map(({ defaultValue }: Json) => defaultValue?.geometryType)
  expect(kinds).toEqual([
    ...['corvaneGeometryPoint', undefined, 'corvaneGeometryPolygon', 'corvaneGeometryPolygon', undefined],
  ])
  const { results } = await post(`${buildings}/execute`, { Places })
  for (const [index, parameterIndex] of [2, 3].entries()) {
    const fieldNames = ({ fields }: Json) => fields.map(({ name }: Json) => name)
    expect(fieldNames(parameters[parameterIndex].defaultValue)).toEqual(fieldNames(results[index].value))
  }
})

const map = (switchName: string) =>
  JSON.stringify({
    mapOptions: { extent: { xmin: -1e6, ymin: 4e6, xmax: 3e6, ymax: 8e6 } },
    operationalLayers: [
      { id: 'world', url: `${root}/switch/${switchName}/server/rest/services/World/MapServer` },
    ],
  })

test('a running job can be canceled, and a failed one says why', async () => {
  const endless = await post(`${printing}/submitJob`, { Web_Map_as_JSON: map('never') })
  expect(endless.jobStatus).toMatch(/Submitted|Executing/)
  const canceled = await post(`${printing}/jobs/${endless.jobId}/cancel`)
  expect(canceled).toMatchObject({ jobId: endless.jobId, jobStatus: 'corvaneJobCancelling' })
  expect((await waitForJob(printing, endless)).jobStatus).toBe('corvaneJobCancelled')

  const failed = await waitForJob(
    printing,
    await post(`${printing}/submitJob`, { Web_Map_as_JSON: map('status:503') }),
  )
  expect(failed.jobStatus).toBe('corvaneJobFailed')
  expect(failed.messages.at(-1)).toEqual({
    type: 'corvaneJobMessageTypeError',
    description: 'None of the layers on the map could be read. world: Its server returned status 503.',
  })
  expect(await post(`${printing}/jobs/${failed.jobId}/results/Output_File`)).toMatchObject({
    error: { code: 404 },
  })
  // A job is only available under its own task.
  expect(await post(`${buildings}/jobs/${failed.jobId}`)).toMatchObject({ error: { code: 404 } })
})

test.each([
  ['no locations', {}],
  ['locations that aren’t a list of features', { Places: '{"features": 5}' }],
  ['locations as incomplete JSON', { Places: '{"features": [' }],
  ['a distance without units', { Places, Distance: '5' }],
  ['an unknown unit', { Places, Distance: '{"distance": 5, "units": "ells"}' }],
])('%s: the request is refused immediately', async (_, parameters) => {
  expect(await post(`${buildings}/execute`, parameters)).toMatchObject({ error: { code: 400 } })
})

test('old jobs are deleted first, running ones stay, and anything beyond the limits is cut off or refused', async () => {
  const jobs = new Jobs({ jobs: 3, size: 30, age: 60_000, time: 60_000 })
  let finish = () => {}
  const running = await jobs.submit('long', () => new Promise((resolve) => (finish = () => resolve({}))))
  const ended: Job[] = []
  for (const text of ['first', 'second', 'third']) {
    ended.push(await jobs.submit('short', async () => ({ text })))
    await wait(2)
  }
  await expect(jobs.find(ended[0].id)).rejects.toThrow(ServiceFault)
  expect((await jobs.find(ended[2].id)).results).toEqual({ text: 'third' })
  expect((await jobs.find(running.id)).state).toBe('Submitted')
  const large = await jobs.submit('large', async () => ({ text: 'x'.repeat(40) }))
  await wait(2)
  await expect(jobs.find(large.id)).rejects.toThrow(ServiceFault)
  finish()

  const talkative = await jobs.submit('long', async () => {
    throw new ServiceFault(400, 'x'.repeat(100_000))
  })
  await wait(2)
  expect(talkative.messages[0].description.length).toBeLessThan(2000)

  const full = new Jobs({ jobs: 2, size: 30, age: 60_000, time: 20 })
  const slow = await full.submit('slow', (_, begin) => {
    begin()
    return new Promise(() => {})
  })
  const queued = await full.submit('not yet begun', () => new Promise(() => {}))
  await expect(full.submit('another', async () => ({}))).rejects.toThrow(/Too many/)
  await wait(40)
  expect([slow.state, queued.state]).toEqual(['TimedOut', 'Submitted'])
})
