import type CorvaneMap from 'corvane/map'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget from '../openWidget.fixture'
import type GPWidgetConfig from './GPWidgetConfig'
import mockToolService, { service, task } from './mockToolService.fixture'
import nls from './nls/strings.json'
import type Widget from './Widget'

const serverInfo = { currentVersion: 10.5, url: service, hasResultMapServer: true, supportsUpload: false }
const shown = { visible: true }
const outputParams = [
  { name: 'Holes', label: 'Holes', dataType: 'GPFeatureRecordSetLayer', ...shown },
  { name: 'Depth', label: 'Depth <i>below</i><img src=x onerror="alert(1)">', dataType: 'GPLong', ...shown },
  { name: 'Secret', label: 'Secret', dataType: 'GPString', visible: false },
  { name: 'Table', label: 'Table', dataType: 'GPRecordSet', ...shown },
]
const points = (...positions: number[]) => ({
  geometryType: 'corvaneGeometryPoint',
  spatialReference: { wkid: 102100 },
  features: positions.map((x) => ({ geometry: { x, y: 0 }, attributes: { KIND: `at ${x}` } })),
})
const values: Record<string, [string, unknown]> = {
  Holes: ['GPFeatureRecordSetLayer', points(0, 1000)],
  Depth: ['GPLong', 1234],
  Secret: ['GPString', 'x'],
  Table: ['GPRecordSet', { features: [{ attributes: { '#': 'One' } }] }],
}
const resultOf = (paramName: string) => ({
  paramName,
  dataType: values[paramName]![0],
  value: values[paramName]![1],
})

let map: CorvaneMap
beforeEach(async () => {
  map = await openWebMap({ baseMap: {} })
})
afterEach(() => vi.restoreAllMocks())

const open = (config: GPWidgetConfig = {}) =>
  openWidget<Widget>('Geoprocessing', {
    map,
    config: {
      taskUrl: task,
      serverInfo,
      outputParams: structuredClone(outputParams),
      updateDelay: 5,
      ...config,
    },
  })
const execute = page.getByRole('button', { name: nls.execute })
const labels = () => [...document.querySelectorAll('.output-label')].map(({ textContent }) => textContent)
const job = (jobStatus: string, ...descriptions: string[]) => ({
  jobId: 'j1',
  jobStatus: `corvaneJob${jobStatus}`,
  messages: descriptions.map((description) => ({ type: 'corvaneJobMessageTypeInformative', description })),
})

test('without a task, the widget shows a notice and sends no requests', async () => {
  const requests = mockToolService({})
  await openWidget('Geoprocessing', { map })
  await expect.element(page.getByText(nls.noToolConfig)).toBeVisible()
  expect(execute.query()).toBeNull()
  expect(requests).toEqual([])
})

test('nothing can be executed until the service’s description has loaded', async () => {
  const description = { name: 'Dig', parameters: [] }
  mockToolService({ Dig: [{ error: { message: 'Closed today.' } }, description], '': {} })
  await open({ serverInfo: undefined, inputParams: [{ name: 'a', label: 'Depth', dataType: 'GPLong' }] })
  await expect.element(page.getByText('Closed today.')).toBeVisible()
  await expect.element(execute).toHaveAttribute('aria-disabled', 'true')
  await userEvent.click(page.getByRole('button', { name: 'Try again' }))
  await expect.element(page.getByRole('textbox')).toBeVisible()
  await expect.element(execute).toHaveAttribute('aria-disabled', 'false')
})

test('reports the first missing value, and doesn’t run the task', async () => {
  const requests = mockToolService({})
  const inputParams = ['First', 'Second'].map((label) => ({
    name: label,
    label,
    dataType: 'GPString',
    required: true,
    visible: label !== 'First',
  }))
  await open({ inputParams })
  await userEvent.click(execute)
  await expect.element(page.getByText(`First ${nls.requiredInfo}`)).toBeVisible()
  expect(document.querySelectorAll('.kesto-message')).toHaveLength(1)
  await expect.element(execute).toHaveAttribute('aria-disabled', 'false')
  expect(requests).toEqual([])
})

test('a synchronous task shows warnings, then its results in the configured order, and zooms to all of them', async () => {
  const message = (kind: string, description: string) => ({
    type: `corvaneJobMessageType${kind}`,
    description,
  })
  const requests = mockToolService({
    'Dig/execute': {
      messages: [message('Informative', 'Digging.'), message('Warning', 'Mind the <b>gap</b>.')],
      results: [
        ...['Table', 'Depth', 'Secret', 'Holes'].map(resultOf),
        { paramName: 'Dream', dataType: 'GPDream', value: 1 },
      ],
    },
  })
  vi.spyOn(console, 'error').mockReturnValue()
  const widget = await open({
    isSynchronous: true,
    inputParams: [{ name: 'depth', dataType: 'GPLong', defaultValue: 7, visible: false }],
  })
  await userEvent.click(execute)
  await expect.element(page.getByText('1,234')).toBeVisible()
  // The first request finds out whether the task has moved.
  expect(requests.map(({ path }) => path)).toEqual(['Dig', 'Dig/execute'])
  expect(requests[1]!.content).toMatchObject({ depth: '7' })
  const output = document.querySelector('.outputs')!
  expect(output.firstElementChild!.textContent).toBe('Mind the gap.')
  expect(labels()).toEqual(['Holes', 'Depth below', 'Table'])
  expect(output.querySelector('img')!.attributes).toHaveLength(1)
  await vi.waitUntil(() => map.extent.getWidth() < 10_000)
  expect(map.getLayer('widgetHoles')).toBeDefined()
  widget.destroy()
  expect(map.getLayer('widgetHoles')).toBeUndefined()
})

describe('a job', () => {
  it('shows its progress, and puts each result in its place, in whatever order they arrive', async () => {
    let release = () => {}
    const released = new Promise<void>((resolve) => (release = resolve))
    mockToolService({
      'Dig/submitJob': job('Submitted'),
      'Dig/jobs/j1': [() => released.then(() => job('Executing', 'Half way.')), job('Succeeded')],
      'Dig/jobs/j1/results/Holes': () => new Promise((resolve) => setTimeout(resolve, 50, resultOf('Holes'))),
      'Dig/jobs/j1/results/Depth': resultOf('Depth'),
      'Dig/jobs/j1/results/Table': [{ error: { code: 400, message: 'Lost.' } }, resultOf('Table')],
    })
    vi.spyOn(console, 'error').mockReturnValue()
    await open()
    await userEvent.click(execute)
    await expect.element(page.getByText('corvaneJobSubmitted')).toBeVisible()
    await expect.element(execute).not.toBeInTheDocument()
    release()
    await expect.element(page.getByText('1,234')).toBeVisible()
    expect(labels()).toEqual(['Holes', 'Depth below', 'Table'])
    await expect.element(page.getByText(nls.drawnOnMap)).toBeVisible()
    await userEvent.click(page.getByRole('button', { name: 'Try again' }))
    await expect.element(page.getByText('One')).toBeVisible()
  })

  it('shows its messages if it fails, and the user can start another one', async () => {
    const requests = mockToolService({
      'Dig/submitJob': [job('Failed', 'Began.', 'Hit a rock.'), { error: { message: 'No spade.' } }],
    })
    await open()
    await userEvent.click(execute)
    await expect.element(page.getByText('Hit a rock.')).toBeVisible()
    expect([...document.querySelectorAll('.error-message')]).toHaveLength(2)
    await userEvent.click(page.getByText(nls.input))
    await userEvent.click(execute)
    await expect.element(page.getByText('No spade.')).toBeVisible()
    expect(document.querySelector('.error-message')).toBeNull()
    expect(requests.filter(({ path }) => path === 'Dig/submitJob')).toHaveLength(2)
  })

  it('is also canceled on the service, even if its ID isn’t known yet', async () => {
    const requests = mockToolService({
      'Dig/submitJob': () => new Promise((resolve) => setTimeout(resolve, 50, job('Submitted'))),
      'Dig/jobs/j1': job('Executing'),
      'Dig/jobs/j1/cancel': job('Cancelling'),
    })
    await open()
    for (const count of [1, 2]) {
      await userEvent.click(page.getByRole('tab', { name: nls.input }))
      await userEvent.click(execute)
      await userEvent.click(page.getByRole('button', { name: nls.cancel }))
      await expect.element(page.getByText(nls.canceled)).toBeVisible()
      expect(requests.filter(({ path }) => path === 'Dig/jobs/j1/cancel')).toHaveLength(count)
      const { length } = requests
      await new Promise((resolve) => setTimeout(resolve, 30))
      expect(requests).toHaveLength(length)
    }
  })

  it('can be canceled before a slow service has accepted it, and is later canceled there, too', async () => {
    let acceptJob = (_: object) => {}
    const requests = mockToolService({
      'Dig/submitJob': () => new Promise<object>((resolve) => (acceptJob = resolve)),
      'Dig/jobs/j1/cancel': job('Cancelling'),
    })
    await open()
    await userEvent.click(execute)
    await userEvent.click(page.getByRole('button', { name: nls.cancel }))
    await expect.element(page.getByText(nls.canceled)).toBeVisible()
    acceptJob(job('Submitted'))
    await vi.waitUntil(() => requests.at(-1)!.path === 'Dig/jobs/j1/cancel')
  })

  it('is no longer polled after the widget is destroyed, and late results are ignored', async () => {
    const requests = mockToolService({
      'Dig/submitJob': job('Succeeded'),
      'Dig/jobs/j1/results/Holes': () => new Promise((resolve) => setTimeout(resolve, 30, resultOf('Holes'))),
      'Dig/jobs/j1/results/Depth': resultOf('Depth'),
      'Dig/jobs/j1/results/Table': resultOf('Table'),
    })
    const widget = await open()
    await userEvent.click(execute)
    await vi.waitUntil(() => requests.length === 5)
    widget.destroy()
    await new Promise((resolve) => setTimeout(resolve, 60))
    expect(map.getLayer('widgetHoles')).toBeUndefined()
  })

  it('shows images from its service in the configured order if the service can draw, and tables as tables', async () => {
    const images = ['R1', 'R2', 'R3'].map((name) => ({
      name,
      label: name,
      dataType: 'GPRasterDataLayer',
      ...shown,
    }))
    const extent = { xmin: 0, ymin: 0, xmax: 100, ymax: 100, spatialReference: { wkid: 102100 } }
    mockToolService({
      'Dig/submitJob': job('Succeeded'),
      'Dig/jobs/j1/results/Table': resultOf('Table'),
      ...Object.fromEntries(
        images.map(({ name }) => [`Dig/jobs/j1/results/${name}`, { value: { mapImage: { extent } } }]),
      ),
    })
    const widget = await open({
      taskUrl: `${task}?token=a/b`,
      useResultMapServer: true,
      outputParams: [...images, outputParams[3]!],
    })
    await userEvent.click(execute)
    await expect.element(page.getByText('One')).toBeVisible()
    expect(map.layerIds.filter((id) => id.startsWith('widget'))).toEqual(['widgetR3', 'widgetR2', 'widgetR1'])
    expect(widget.resultLayers.map(({ id }) => id).sort()).toEqual(['widgetR1', 'widgetR2', 'widgetR3'])
    await vi.waitUntil(() => map.extent.getWidth() < 1000)
    // The mock service has no images.
    await expect.poll(() => page.getByRole('button', { name: 'Try again' }).length).toBe(3)
    await expect.element(page.getByText(nls.drawnOnMap)).not.toBeInTheDocument()
  })
})

test('a task that finds nothing shows a message', async () => {
  const kinds = ['GPFeatureRecordSetLayer', 'GPRecordSet']
  const outputParams = kinds.map((dataType) => ({ name: dataType, label: dataType, dataType, ...shown }))
  const value = { geometryType: 'corvaneGeometryPoint', fields: [{ name: 'A' }], features: [] }
  const results = kinds.map((dataType) => ({ paramName: dataType, dataType, value }))
  mockToolService({ 'Dig/execute': { messages: [], results } })
  await open({ isSynchronous: true, outputParams })
  await userEvent.click(execute)
  await expect.poll(() => page.getByText('No results found.').length).toBe(2)
  await expect.element(page.getByText(nls.drawnOnMap)).not.toBeInTheDocument()
})

test('every type of value is readable, and scripts in values never run', async () => {
  const kinds: [string, unknown, string][] = [
    ['GPString', '<b>Bold</b><script>alert(1)</script>', 'Bold'],
    ['GPBoolean', false, 'false'],
    ['GPLinearUnit', { distance: 5, units: 'corvane<Miles' }, '5\u00a0corvane<Miles'],
    ['GPDate', Date.UTC(2021, 2, 5, 18, 4), '3/5/2021 1:04 PM'],
    ['GPDate', 'Fri Mar 05 18:04:09 UTC 2021', '3/5/2021 1:04 PM'],
    ['GPDataFile', { url: 'https://a.example/x' }, 'https://a.example/x'],
    ['GPDataFile', { url: 'javascript:alert(1)' }, 'javascript:alert(1)'],
    ['GPMultiValue:GPLong', [1, 2000], '1, 2,000'],
    ['GPRasterData', { url: 'https://a.example/x' }, 'type GPRasterData is not supported for now.'],
    ...['GPDate', 'GPLinearUnit', 'GPDataFile', 'GPRasterDataLayer', 'GPMultiValue:GPDate'].map(
      (dataType): [string, unknown, string] => [dataType, null, ''],
    ),
  ]
  const params = kinds.map(([dataType], index) => ({ name: `r${index}`, label: 'r', dataType, ...shown }))
  mockToolService({
    'Dig/execute': {
      messages: [],
      results: kinds.map(([dataType, value], index) => ({ paramName: `r${index}`, dataType, value })),
    },
  })
  await open({ isSynchronous: true, outputParams: params })
  await userEvent.click(execute)
  await expect.element(page.getByText('Bold')).toBeVisible()
  const texts = [...document.querySelectorAll('.renderer-container')].map(({ textContent }) => textContent)
  expect(texts).toEqual(kinds.map(([, , text]) => text))
  expect([...document.querySelectorAll('.renderer-container a')]).toHaveLength(1)
})
