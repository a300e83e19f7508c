import getSavedConfig from 'kesto/getSavedConfig.fixture'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import type { StreamConfig, StreamLayerEntry } from '../StreamConfig'
import nls from './nls/strings.json'
import type Setting from './Setting'

const server = `${inject('services')}/server/rest/services`
const stream = (id: string, service: string, options: object = {}) => ({
  id,
  title: id,
  url: `${server}/${service}/StreamServer`,
  layerType: 'OrluneStreamLayer',
  ...options,
})

async function open(config?: StreamConfig): Promise<Setting> {
  await page.viewport(1100, 800)
  const baseMapLayers = [{ ...stream('base', ''), url: `${server}/Light/MapServer`, layerType: undefined }]
  const map = await openWebMap({
    baseMap: { baseMapLayers },
    operationalLayers: [
      stream('buses', 'Buses', { maximumTrackPoints: 5 }),
      stream('ploughs', 'SnowPloughs', {
        maximumTrackPoints: 1,
        layerDefinition: { definitionExpression: "TASK = 'salting' AND SALT < 50" },
      }),
      stream('lost', 'Nowhere'),
    ],
  })
  return openSetting<Setting>('Stream', { map, config, width: 800, height: 600 })
}

const press = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }))
const closeDialog = async (name: string) => {
  await press(name)
  await expect.poll(() => document.querySelector('.kesto-popup')).toBeNull()
}
const entry: StreamLayerEntry = {
  layerId: 'buses',
  title: 'buses',
  url: `${server}/Buses/StreamServer`,
  layerName: 'My buses',
  startStop: false,
  clear: true,
  drawPrevious: false,
  spatialFilter: true,
  mapExtentFilter: false,
  drawExtentFilter: true,
  attrFilter: true,
  filterList: [
    {
      inherited: false,
      definitionExpression: '',
      name: 'Full',
      filterInfo: {
        logicalOperator: 'AND',
        parts: [
          {
            fieldObj: {
              name: 'PASSENGERS',
              label: 'PASSENGERS',
              shortType: 'number',
              type: 'corvaneFieldTypeInteger',
            },
            operator: 'numberOperatorIsAtLeast',
            valueObj: { isValid: true, type: 'value', value: 35 },
          },
        ],
        expr: 'PASSENGERS >= 35',
      },
    },
  ],
  drawSymbol: {
    type: 'corvaneSFS',
    style: 'corvaneSFSSolid',
    color: [255, 0, 0, 33],
    outline: { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [200, 0, 0, 255], width: 1.3 },
  },
}

test('saving keeps the stored settings, even for layers that aren’t on the map', async () => {
  const missing = ['lost', 'of another map'].map((layerId) => ({
    ...entry,
    ...{ layerId, layerName: layerId, title: layerId, url: `${server}/Nowhere/StreamServer` },
  }))
  const stored = { streamLayers: [entry, ...missing], theirs: 1 }
  const setting = await open(structuredClone(stored))
  const { streamLayers, theirs } = getSavedConfig(setting)
  expect(theirs).toBe(1)
  expect(streamLayers![0]!.layerId).toBe('ploughs')
  expect(streamLayers!.slice(1)).toEqual(stored.streamLayers)
  await expect.element(page.getByText('Not on this map: of another map')).toBeVisible()
  await press('Delete')
  expect(getSavedConfig(setting).streamLayers!.slice(1)).toEqual(stored.streamLayers.slice(0, 2))
})

test('the default settings of a new layer depend on its settings in the web map', async () => {
  const defaults = {
    startStop: true,
    clear: true,
    spatialFilter: false,
    mapExtentFilter: false,
    drawExtentFilter: false,
  }
  const setting = await open()
  const [ploughs, buses] = getSavedConfig(setting).streamLayers!
  expect(buses).toEqual({
    layerId: 'buses',
    layerName: 'Buses',
    title: 'buses',
    url: entry.url,
    ...defaults,
    drawPrevious: true,
    attrFilter: false,
    filterList: [],
  })
  const definitionExpression = "TASK = 'salting' AND SALT < 50"
  expect(ploughs).toMatchObject({
    ...defaults,
    layerName: 'SnowPloughs',
    drawPrevious: false,
    attrFilter: true,
  })
  expect(ploughs!.filterList).toMatchObject([
    { inherited: true, definitionExpression, name: nls.newFilter, filterInfo: { parts: [{}, {}] } },
  ])
  await press(nls.configFilter)
  await expect.element(page.getByText(nls.filterReadOnly)).toBeVisible()
  await closeDialog('OK')
  expect(getSavedConfig(setting).streamLayers![0]!.filterList).toEqual(ploughs!.filterList)
})

test('filters can be added, named, moved, and deleted in their dialog', async () => {
  const setting = await open({ streamLayers: [structuredClone(entry)] })
  const filters = () => getSavedConfig(setting).streamLayers![1]!.filterList!
  setting.streamList.selectRow(setting.streamList.getRows()[1]!)
  await press(nls.configFilter)
  await closeDialog('OK')
  expect(filters()).toMatchObject(entry.filterList!)

  await press(nls.configFilter)
  await press(nls.addNew)
  await userEvent.fill(page.getByRole('textbox', { name: nls.filterName }), 'Mine')
  await userEvent.click(page.getByRole('button', { name: /up/i }).last())
  await closeDialog('OK')
  expect(filters()).toMatchObject([
    {
      inherited: false,
      definitionExpression: '',
      name: 'Mine',
      filterInfo: { logicalOperator: 'AND', parts: [], expr: '1=1' },
    },
    ...entry.filterList!,
  ])
  await press(nls.configFilter)
  await press('Add expression')
  await press('OK')
  await expect.element(page.getByText(nls.setFilterTip)).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await userEvent.click(page.getByRole('button', { name: /delete/i }).first())
  await closeDialog('Cancel')
  expect(filters()).toHaveLength(2)
})
