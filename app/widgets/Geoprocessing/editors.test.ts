import Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import type GraphicsLayer from 'corvane/layers/GraphicsLayer'
import whenLoaded from 'corvane/layers/whenLoaded'
import TimeExtent from 'corvane/TimeExtent'
import type FeatureSet from 'corvane/tasks/FeatureSet'
import openWebMap from 'kesto/openWebMap.fixture'
import freshPage from 'kesto/testPage'
import { afterEach, beforeEach, describe, expect, inject, it, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type BaseEditor from './BaseEditor'
import editorManager from './editorManager'
import type SelectFeatureSetFromLayer from './editors/SelectFeatureSetFromLayer'
import type GPWidgetConfig from './GPWidgetConfig'
import type { GPParamConfig } from './GPWidgetConfig'
import mockToolService, { service } from './mockToolService.fixture'
import nls from './nls/strings.json'

const editors: BaseEditor[] = []
const serverInfo = { currentVersion: 10.5, url: service, hasResultMapServer: false, supportsUpload: true }
const appConfig = { portalUrl: `${inject('services')}/portal` }

function openEditor(
  param: Partial<GPParamConfig>,
  { uid = 'one', context = 'widget' as const, config = {} } = {},
) {
  const fullParam = { name: 'a', dataType: 'GPString', ...param }
  const owner = { uid, appConfig, config: { serverInfo, ...config } as GPWidgetConfig }
  const editor = editorManager.createEditor(fullParam, 'input', context, owner)
  editors.push(editor)
  editor.placeAt(document.body).startup()
  return editor
}

beforeEach(() => {
  freshPage()
  editorManager.setNls(nls)
})
afterEach(() => {
  for (const editor of editors.splice(0)) editor.destroy()
  vi.restoreAllMocks()
})

test.each<[Partial<GPParamConfig>, unknown, unknown?]>([
  [{ dataType: 'GPString' }, null],
  [{ dataType: 'GPString', defaultValue: 'x' }, 'x'],
  [{ dataType: 'GPString', defaultValue: 'b', choiceList: ['a', 'b'] }, 'b'],
  [{ dataType: 'GPString', choiceList: ['a', 'b'] }, null],
  [{ dataType: 'GPString', editorName: 'CheckBox', defaultValue: true }, true],
  [{ dataType: 'GPString', editorName: 'URLInput' }, null],
  [{ dataType: 'GPBoolean' }, false],
  [{ dataType: 'GPLong' }, null],
  [{ dataType: 'GPLong', defaultValue: 0 }, 0],
  [{ dataType: 'GPDouble', defaultValue: 1.5 }, 1.5],
  [{ dataType: 'GPLinearUnit' }, null],
  [
    { dataType: 'GPLinearUnit', defaultValue: { distance: 0 } },
    { distance: 0, units: 'corvaneMeters' },
  ],
  [
    { dataType: 'GPLinearUnit', defaultValue: { distance: 12, units: 'corvaneInches' } },
    { distance: 12, units: 'corvaneInches' },
  ],
  [{ dataType: 'GPDate' }, null],
  [{ dataType: 'GPDate', defaultValue: 1_700_000_000_999 }, new Date(1_700_000_000_000)],
  // In New York, this is 1:30 for the second time that day, because daylight saving time has ended.
  [{ dataType: 'GPDate', defaultValue: 1_699_165_800_000 }, new Date(1_699_165_800_000)],
  [{ dataType: 'GPDate', defaultValue: 'Fri Mar 05 19:04:09 CET 2021' }, new Date('2021-03-05T18:04:09Z')],
  [{ dataType: 'GPMultiValue:GPString', choiceList: ['a', 'b'], defaultValue: ['b'] }, ['b']],
  [{ dataType: 'GPMultiValue:GPString', choiceList: ['a', 'b'], required: true }, null],
  [{ dataType: 'GPMultiValue:GPLong', editorName: 'CheckBox', defaultValue: [1, 2] }, [1, 2]],
  [{ dataType: 'GPMultiValue:GPLong' }, null],
  [{ dataType: 'GPRecordSet' }, null],
  [{ dataType: 'GPRecordSet', defaultValue: { a: 1 } }, { a: 1 }],
  [{ dataType: 'GPDataFile' }, null],
  [{ dataType: 'GPDataFile', defaultValue: 'url:https://a.example/x,y' }, { url: 'https://a.example/x,y' }],
  [{ dataType: 'GPDataFile', defaultValue: 'itemID:' }, null],
  [
    { dataType: 'GPRasterDataLayer', defaultValue: 'url:https://a.example/x%2Cy,format:tif' },
    { url: 'https://a.example/x%2Cy', format: 'tif' },
  ],
  [{ dataType: 'GPDream' }, null],
])('%j: the editor starts with the stored value, and passes it to the task', async (param, expected) => {
  const editor = openEditor(param)
  const value = await editor.getGPValue()
  const plain = (value as { toJson?(): unknown } | null)?.toJson?.() ?? value
  expect(plain).toEqual(expected)
  // A new editor can read the value that a settings page stores.
  const stored = editor.getValue()
  if (stored !== undefined && !param.choiceList) {
    const reopened = openEditor({ ...param, defaultValue: stored })
    expect(await reopened.getGPValue()).toEqual(value)
  }
})

test.each([
  [{ dataType: 'GPDream' }, 'type GPDream is not supported for now.'],
  [{ dataType: 'GPFeatureRecordSetLayer' }, 'type GPFeatureRecordSetLayer is not supported for now.'],
  [{ dataType: 'GPFeatureRecordSetLayer', featureSetMode: 'draw' as const }, 'No defaultValue property.'],
  [{ editorName: 'NumberTextBox' }, 'wrong editorName.NumberTextBox'],
])('%j shows why there is no editor', (param, text) => {
  expect(openEditor(param).domNode.textContent).toBe(text)
})

test('an invalid number causes an error message, and doesn’t count as empty', async () => {
  const editor = openEditor({ dataType: 'GPLong', defaultValue: 1.5 })
  await expect(editor.getGPValue()).rejects.toThrow('whole number')
  await userEvent.fill(page.getByRole('textbox'), '2')
  expect(await editor.getGPValue()).toBe(2)
})

test('records can be typed or pasted', async () => {
  const fields = [
    { name: 'ID', type: 'corvaneFieldTypeOID' },
    { name: 'STREET', alias: 'Street', type: 'corvaneFieldTypeString' },
    { name: 'NO', type: 'corvaneFieldTypeInteger' },
  ]
  const editor = openEditor({ dataType: 'GPRecordSet', defaultValue: { fields } })
  await userEvent.fill(page.getByLabelText('Street').first(), 'Main Street')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'Elm Street\t5\n\nOak Street\tseven\n')
  const target = document.querySelectorAll('[aria-label="Street"]')[1]!
  target.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect(editor.getGPValue()).rejects.toThrow('Enter a number')
  await userEvent.fill(page.getByLabelText('NO').nth(3), '7,000')
  expect(await editor.getGPValue()).toEqual({
    fields,
    features: [
      { attributes: { STREET: 'Main Street', NO: null } },
      { attributes: { STREET: 'Elm Street', NO: 5 } },
      { attributes: { STREET: 'Oak Street', NO: 7000 } },
    ],
  })
})

test('a task’s default records are sent unchanged, except for the values that the user edits', async () => {
  const fields = [
    { name: 'ID', type: 'corvaneFieldTypeOID' },
    { name: 'STREET', alias: 'Street', type: 'corvaneFieldTypeString' },
    { name: 'SEEN', alias: 'Seen', type: 'corvaneFieldTypeDate' },
  ]
  const moment = new Date(2021, 4, 3, 15, 30, 20).getTime()
  const features = [
    { attributes: { ID: 7, STREET: 'Elm Street', SEEN: moment, MORE: 'x' } },
    { attributes: { ID: 8, STREET: null, SEEN: null } },
  ]
  const editor = openEditor({ dataType: 'GPRecordSet', defaultValue: { fields, features } })
  expect(await editor.getGPValue()).toEqual({ fields, features })
  await userEvent.fill(page.getByLabelText('Seen').first(), '2021-05-04')
  const SEEN = new Date(2021, 4, 4, 15, 30, 20).getTime()
  const [first, second] = features
  const changed = [{ attributes: { ...first!.attributes, SEEN } }, second]
  expect(await editor.getGPValue()).toEqual({ fields, features: changed })
})

test('validating the URL of a raster is fast, even if it is very long', () => {
  const url = `https://a.example/${'a/'.repeat(40)}..`
  const start = performance.now()
  const cases = {
    [url]: false,
    'http://host': false,
    'ftp://a.example/x': true,
    '': true,
    'http://a/b': true,
  }
  for (const [value, isValid] of Object.entries(cases)) {
    const editor = openEditor({ dataType: 'GPRasterDataLayer', defaultValue: `url:${value}` })
    expect((editor as unknown as { hasValidValue(): boolean }).hasValidValue(), value).toBe(isValid)
  }
  expect(performance.now() - start).toBeLessThan(5000)
})

describe('a file', () => {
  const selectFile = (name: string) =>
    userEvent.upload(document.querySelector('[type=file]')!, new File(['a'], name))

  it('is uploaded as soon as the user selects it, and the last successful upload counts', async () => {
    let release = () => {}
    const released = new Promise<void>((resolve) => (release = resolve))
    const item = (itemID: string) => ({ success: true, item: { itemID } })
    const requests = mockToolService({
      'uploads/upload': [
        () => released.then(() => item('slow')),
        item('fast'),
        { success: false },
        item('again'),
      ],
    })
    const getUploads = () => requests.filter(({ path }) => path === 'uploads/upload')
    const editor = openEditor({ dataType: 'GPDataFile', defaultValue: 'itemID:' })
    await selectFile('slow.csv')
    await vi.waitUntil(() => getUploads().length)
    // The first request finds out whether the service has moved.
    expect(requests.map(({ path }) => path)).toEqual([service.slice(0, -1), 'uploads/upload'])
    await selectFile('fast.csv')
    release()
    await expect.element(page.getByText(nls.uploadSuccess)).toBeVisible()
    expect(await editor.getGPValue()).toMatchObject({ itemID: 'fast' })
    expect(Object.keys(getUploads()[0]!.content)).toEqual(['file', 'f'])
    await userEvent.click(page.getByRole('button', { name: 'OK' }))

    await selectFile('bad.csv')
    await expect.element(page.getByText(nls.uploadFailed)).toBeVisible()
    expect(await editor.getGPValue()).toMatchObject({ itemID: 'fast' })
    await userEvent.click(page.getByRole('button', { name: 'OK' }).last())
    await selectFile('bad.csv')
    await vi.waitUntil(() => getUploads().length === 4)
    expect(await editor.getGPValue()).toMatchObject({ itemID: 'again' })
  })

  it('has a separate input in each editor', () => {
    openEditor({ dataType: 'GPDataFile' })
    openEditor({ dataType: 'GPDataFile' })
    const ids = [...document.querySelectorAll('[type=file]')].map(({ id }) => id)
    expect(new Set(ids).size).toBe(2)
  })
})

describe('features', () => {
  const param = {
    dataType: 'GPFeatureRecordSetLayer',
    defaultValue: { geometryType: 'corvaneGeometryPolygon' },
  }
  const point = new Point(1, 2, 102100)

  it('drawn by the user are sent as a feature set with its geometry type and coordinate system', async () => {
    const map = await openWebMap({ baseMap: {} })
    editorManager.setMap(map)
    const config = { inputParams: [{ ...param, name: 'a' }] }
    const editor = openEditor({ ...param, defaultValue: {}, featureSetMode: 'draw' }, { config })
    expect(await editor.getGPValue()).toBeNull()
    expect(map.graphicsLayerIds).toContain('onea')
    const layer = map.getLayer('onea') as GraphicsLayer
    layer.add(new Graphic(point))
    const set = (await editor.getGPValue()) as FeatureSet
    expect(set.toJson()).toMatchObject({
      geometryType: 'corvaneGeometryPoint',
      spatialReference: { wkid: 102100 },
      features: [{ geometry: { x: 1, y: 2 } }],
    })
    editor.destroy()
    expect(map.getLayer('onea')).toBeUndefined()
    map.destroy()
  })

  it('from a URL can be shown on the map, and an empty URL is allowed', async () => {
    const map = await openWebMap({ baseMap: {} })
    editorManager.setMap(map)
    const layerCount = map.graphicsLayerIds.length
    const featureSetUrl = `${inject('services')}/server/rest/services/World/FeatureServer/0`
    const editor = openEditor({ ...param, featureSetMode: 'url', featureSetUrl, showUrlContent: true })
    const content = map.getLayer(map.graphicsLayerIds.at(-1)!) as GraphicsLayer
    const showCheckBox = page.getByRole('checkbox')
    await userEvent.click(showCheckBox)
    await vi.waitUntil(() => content.graphics.length)
    await expect.element(showCheckBox).toHaveAttribute('aria-disabled', 'false')
    await userEvent.click(showCheckBox)
    expect(content.graphics).toEqual([])
    const box = page.getByRole('textbox')
    await userEvent.clear(box)
    expect(await editor.getGPValue()).toBeNull()
    await userEvent.fill(box, `${inject('services')}/server/rest/services/Nowhere/FeatureServer/0`)
    await expect(editor.getGPValue()).rejects.toThrow()
    editor.destroy()
    expect(map.graphicsLayerIds).toHaveLength(layerCount)
    map.destroy()
  })
})

test('editors that follow a layer adopt its URL or fields, and send the URL as a record', async () => {
  const map = await openWebMap({ baseMap: {} })
  const url = `${inject('services')}/server/rest/services/World/FeatureServer`
  const layers = [0, 1].map((id) => new FeatureLayer(`${url}/${id}`))
  await Promise.all(layers.map(whenLoaded))
  map.addLayers(layers)
  editorManager.setMap(map)
  const leader = openEditor({
    name: 'leader',
    dataType: 'GPFeatureRecordSetLayer',
    featureSetMode: 'layers',
  }) as SelectFeatureSetFromLayer
  const names = ['ObjectUrlEditor', 'GetUrlObjectFromLayer', 'TextBox']
  const [byText, byLayer, text] = names.map((editorName) =>
    openEditor({ name: editorName, editorName, editorDependParamName: 'leader' }),
  )
  expect(await byText!.getGPValue()).toBeNull()
  for (const layer of layers) {
    leader.selectedLayer = layer
    leader.emit('change')
    for (const editor of [byText, byLayer]) {
      const value = (await editor!.getGPValue()) as { toJson(): object }
      expect(value.toJson()).toEqual({ url: layer.url })
    }
    const suggestions = [...text!.domNode.querySelectorAll('option')].map(({ value }) => value)
    expect(suggestions).toEqual(layer.fields.map(({ name }) => name))
  }
  map.destroy()
})

test("a layer's features are those that the map shows with its filter and its time", async () => {
  const map = await openWebMap({ baseMap: {} })
  editorManager.setMap(map)
  const editor = openEditor({ dataType: 'GPFeatureRecordSetLayer', featureSetMode: 'layers' })
  const read = async (layer: FeatureLayer, timeExtent: TimeExtent) => {
    map.addLayer(await whenLoaded(layer))
    map.setTimeExtent(timeExtent)
    Object.assign(editor, { selectedLayer: layer })
    return ((await editor.getGPValue()) as FeatureSet).features
  }
  const records = [
    { KIND: 'a', DAY: 1 },
    { KIND: 'b', DAY: 1 },
    { KIND: 'a', DAY: 9 },
  ]
  const features = records.map((attributes) => ({ attributes, geometry: { x: 1, y: 1 } }))
  const layerDefinition = { type: 'Feature Layer', timeInfo: { startTimeField: 'DAY' } }
  const definitionExpression = "KIND = 'a'"
  const local = new FeatureLayer({ layerDefinition, featureSet: { features } }, { definitionExpression })
  const [found, ...others] = await read(local, new TimeExtent(0, 5))
  expect(found!.attributes).toMatchObject(records[0]!)
  expect(others).toEqual([])

  const served = new FeatureLayer(
    `${inject('services')}/server/rest/services/Transportation/Traffic/FeatureServer/0`,
  )
  const january = new TimeExtent(Date.UTC(2025, 0), Date.UTC(2025, 1) - 1)
  const dates = (await read(served, january)).map(
    ({ attributes }) => new Date(Number(attributes['HAPPENED'])),
  )
  expect(new Set(dates.map((date) => date.toISOString().slice(0, 7)))).toEqual(new Set(['2025-01']))
  map.destroy()
})

test('an editor only follows editors of the same widget', async () => {
  const map = await openWebMap({ baseMap: {} })
  editorManager.setMap(map)
  const leader = { name: 'leader', dataType: 'GPFeatureRecordSetLayer', featureSetMode: 'layers' as const }
  const followers = ['one', 'other'].map((uid) => {
    const editor = openEditor({ name: 'follower', editorDependParamName: 'leader' }, { uid })
    return vi.spyOn(editor, 'update')
  })
  openEditor(leader).emit('change')
  expect(followers[0]).toHaveBeenCalledExactlyOnceWith(null)
  expect(followers[1]).not.toHaveBeenCalled()
  map.destroy()
})
