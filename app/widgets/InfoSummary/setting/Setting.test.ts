import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import getSavedConfig from 'kesto/getSavedConfig.fixture'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import control from '../../../configs/control.json'
import exampleConfig from '../../exampleConfig.fixture'
import { openSetting } from '../../openWidget.fixture'
import type InfoSummaryConfig from '../InfoSummaryConfig'
import drawConfigured from '../js/drawConfigured'
import findSource from '../js/findSource'
import loadLayerOptions from './loadLayerOptions'
import type Setting from './Setting'

const stored = exampleConfig<InfoSummaryConfig>(control, 'summary')

async function open(webMap: string | object, config: object = stored, itemId?: string): Promise<Setting> {
  const map = await openWebMap(webMap)
  if (itemId) map.itemId = itemId
  document.getElementById(kestoConfig.mainPageId)!.style.height = '700px'
  return openSetting<Setting>('InfoSummary', {
    map,
    width: 780,
    height: 460,
    config: structuredClone(config) as Record<string, unknown>,
  })
}

const rows = () => page.getByRole('row').elements().slice(1)
const getLayerSelect = (index: number) => rows()[index]!.querySelector('select')!
const waitForRows = (count = stored.layerInfos!.length) => expect.poll(() => rows().length).toBe(count)
const clickText = (name: string) => userEvent.click(page.getByText(name, { exact: true }))

test('stored settings are preserved, even before the layers are found, or if there are none', async () => {
  const newerConfig = { ...stored, later: 1 }
  const setting = await open('control-room', newerConfig)
  expect(getSavedConfig(setting)).toEqual(newerConfig)
  await waitForRows()
  expect(getSavedConfig(setting)).toEqual(newerConfig)
  // Selecting another layer, and then the stored one again, changes nothing.
  const { value } = getLayerSelect(0)
  await userEvent.selectOptions(
    getLayerSelect(0),
    [...getLayerSelect(0).options].find((option) => option.value !== value)!,
  )
  expect(getSavedConfig(setting)).not.toEqual(newerConfig)
  await userEvent.selectOptions(getLayerSelect(0), value)
  expect(getSavedConfig(setting)).toEqual(newerConfig)

  const onEmptyMap = await open({ operationalLayers: [], baseMap: {} }, newerConfig)
  await expect.element(page.getByText(/only from a web map in the portal/)).toBeVisible()
  expect(getSavedConfig(onEmptyMap)).toEqual(newerConfig)
})

test('authors see their texts as they typed them, including markup and special characters', async () => {
  const typed = 'R&D <b>trees</b> < 5 m'
  const setting = await open('control-room')
  await waitForRows()
  const inputs = (form: Setting) => [form.mainPanelText.inputNode, rows()[0]!.querySelector('input')!]
  for (const input of inputs(setting)) await userEvent.fill(input, typed)
  const storedConfig = getSavedConfig(setting)
  const markup = 'R&amp;D <b>trees</b> &lt; 5 m'
  expect([storedConfig.mainPanelText, storedConfig.layerInfos![0]!.label]).toEqual([markup, markup])
  setting.destroy()
  const reopened = await open('control-room', storedConfig)
  await waitForRows()
  expect(inputs(reopened).map(({ value }) => value)).toEqual([typed, typed])
  expect(getSavedConfig(reopened)).toEqual(storedConfig)
})

test('rows identify their layers by ID, and each has its own symbol', async () => {
  const point = { x: 0, y: 0, spatialReference: { wkid: 4326 } }
  const symbol = { type: 'corvaneSMS', style: 'corvaneSMSCircle', color: [200, 0, 0, 255], size: 30 }
  const twin = (id: string) => ({
    id,
    title: 'Places',
    featureCollection: {
      layers: [
        {
          layerDefinition: {
            name: 'Places',
            geometryType: 'corvaneGeometryPoint',
            drawingInfo: { renderer: { type: 'simple', symbol } },
          },
          featureSet: { features: [{ attributes: {}, geometry: point }] },
        },
      ],
    },
  })
  const webMap = { operationalLayers: [twin('a'), twin('b')], baseMap: {} }
  const gone = { layer: 'Gone', label: 'Gone', id: 'gone', refresh: false, symbolData: {} }
  const setting = await open(webMap, { layerInfos: [gone] }, 'twins')
  await waitForRows(1)
  for (let i = 0; i < 3; i++) await clickText('Add Layer')
  await userEvent.selectOptions(getLayerSelect(2), '1')
  await userEvent.click(page.getByRole('button', { name: 'Edit' }).last())
  await clickText('Enable Clustering')
  await clickText('Cluster Symbol from Theme')
  await userEvent.click(page.getByRole('button', { name: 'OK' }))
  const { layerInfos = [], refreshEnabled } = getSavedConfig(setting)
  expect(layerInfos.map(({ id }) => id)).toEqual(['gone', 'b', 'a', 'b'])
  expect(layerInfos[0]).toEqual(gone)
  expect(layerInfos.map(({ symbolData }) => !!symbolData?.clusteringEnabled)).toEqual([
    false,
    false,
    false,
    true,
  ])
  expect(layerInfos[3]).toMatchObject({ label: 'Places', symbolData: { clusterSymbol: 'custom' } })
  expect(refreshEnabled).toBe(false)
  // Symbols are smaller in the table, but the map's own layer doesn't change.
  const renderer = (setting.map.getLayer('a_0') as FeatureLayer).renderer as SimpleRenderer
  expect((renderer.symbol as SimpleMarkerSymbol).size).toBe(40)
  expect(JSON.parse(JSON.stringify(layerInfos))).toEqual(layerInfos)
})

test('while a panel draws a layer with another symbol, the layer’s own one can still be selected', async () => {
  const map = await openWebMap('control-room')
  const model = await LayerInfos.getInstance(map, map.itemInfo)
  const readRenderers = async () => (await loadLayerOptions(model)).options.map(({ layer }) => layer.renderer)
  const renderers = await readRenderers()
  const record = { id: 'requests', layer: 'Citizen Requests', label: 'Requests' }
  const symbol = new SimpleMarkerSymbol().toJson()
  drawConfigured(findSource(model, record)!, {
    ...record,
    symbolData: { symbolType: 'CorvaneSymbol', symbol },
  })
  expect(await readRenderers()).toEqual(renderers)
})

test('an uploaded icon appears in the table, and is stored for the clusters’ legend', async () => {
  const setting = await open('control-room')
  await waitForRows()
  await userEvent.click(page.getByRole('button', { name: 'Edit' }).first())
  await clickText('Upload Custom Icon')
  const canvas = Object.assign(document.createElement('canvas'), { width: 200, height: 400 })
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve))
  const fileInput = document.querySelector('[data-attach-point=customIcon] input[type=file]')!
  await userEvent.upload(fileInput, new File([blob!], 'icon.png', { type: 'image/png' }))
  await expect
    .poll(() => document.querySelector('[data-attach-point=customIcon] img[src^=data]'))
    .toBeTruthy()
  await userEvent.click(page.getByRole('button', { name: 'OK' }))
  const getIconImage = () => rows()[0]!.querySelector('img')
  expect(getIconImage()?.src).toMatch(/^data:image/)
  expect(getIconImage()!.getBoundingClientRect().height).toBeLessThanOrEqual(28)
  const { layerInfos = [], ...others } = getSavedConfig(setting)
  const [first, ...rest] = layerInfos
  expect(first!.imageData).toBe(first!.symbolData!.icon)
  setting.destroy()
  // Older settings have no image in `imageData` for an uploaded icon.
  const older = { ...others, layerInfos: [{ ...first!, imageData: '<div></div>' }, ...rest] }
  const reopened = await open('control-room', older)
  await waitForRows()
  expect(getIconImage()?.src).toMatch(/^data:image/)
  expect(getSavedConfig(reopened)).toEqual(older)
})

test('the settings can’t be confirmed while the refresh interval is invalid', async () => {
  const setting = await open('control-room')
  const allowed: boolean[] = []
  setting.on('allow-ok', (isAllowed) => allowed.push(isAllowed))
  await waitForRows()
  const interval = page.getByLabelText('Refresh Interval')
  await userEvent.fill(interval, 'soon')
  expect(allowed.at(-1)).toBe(false)
  await expect.element(page.getByText('Only numeric characters supported.')).toBeVisible()
  await userEvent.fill(interval, '5')
  expect(allowed.at(-1)).toBe(true)
  expect(getSavedConfig(setting)).toEqual({ ...stored, refreshInterval: '5' })
})
