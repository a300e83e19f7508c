import FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import getSavedConfig from 'kesto/getSavedConfig.fixture'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterEach, expect, inject, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { AttributeTableConfig } from '../AttributeTableConfig'
import nls from './nls/strings.json'
import Setting from './Setting'
import templateString from './Setting.html?raw'
import './css/style.css'

let map: CorvaneMap
afterEach(() => map.destroy())

async function open(webMap: string | object, config: AttributeTableConfig, element = {}): Promise<Setting> {
  map = await openWebMap(webMap)
  const fullConfig = config as AttributeTableConfig & Record<string, unknown>
  const page = new Setting({ nls, templateString, map, isOnScreen: true, config: fullConfig, ...element })
  document.getElementById(kestoConfig.layoutId)!.append(page.domNode)
  page.postCreate()
  page.startup()
  await expect.poll(() => page.displayFieldsTable.getRows().length).toBeGreaterThan(0)
  return page
}

const dialog = () => document.querySelector<HTMLElement>('.kesto-popup')!
const button = (text: string) =>
  [...dialog().querySelectorAll<HTMLElement>('button')].find(
    (node) => node.textContent === text && node.offsetHeight,
  )!

test('lists the map’s layers, and restores what it saved', async () => {
  const page = await open('demonstration', { layerInfos: [] })
  const first = getSavedConfig(page)
  expect(first.layerInfos!.some(({ id, show }) => id === 'projects' && show)).toBe(true)
  expect(first.layerInfos!.at(-1)).toMatchObject({ id: 'comments', show: false })
  expect(first).toMatchObject({ hideExportButton: false, filterByMapExtent: false, initiallyExpand: false })
  const copy = structuredClone(first)
  page.setConfig(structuredClone(first))
  expect(getSavedConfig(page)).toEqual(copy)
  await expect.poll(() => page.displayFieldsTable.getRows().length).toBe(copy.layerInfos!.length)
  expect(getSavedConfig(page)).toEqual(copy)
})

test('results of tools that the author has tried aren’t listed', async () => {
  const page = await open('monuments', { layerInfos: [] })
  const { layerInfos } = getSavedConfig(page)
  const model = await LayerInfos.getInstance(map, map.itemInfo)
  const count = model.getLayerInfoArray().length
  map.addLayer(
    new FeatureLayer({
      layerDefinition: { name: 'Result', geometryType: 'corvaneGeometryPoint', fields: [] },
      featureSet: null,
    }),
  )
  await expect.poll(() => model.getLayerInfoArray().length).toBe(count + 1)
  page.setConfig({ layerInfos: [] })
  await expect.poll(() => getSavedConfig(page).layerInfos).toEqual(layerInfos)
})

test('authors can select and sort columns, even some that the pop-up doesn’t have, and these are kept', async () => {
  const fields = [
    { name: 'OBJECTID', alias: 'Number', show: true },
    { name: 'NAME', alias: 'Called', show: false },
    { name: 'LOST', alias: 'Lost', show: true },
  ]
  const layerInfos = [{ id: 'great-cities', name: 'x', show: true, layer: { fields } }]
  const page = await open('world-cities', { layerInfos })
  const stored = () => getSavedConfig(page).layerInfos!.find(({ id }) => id === 'great-cities')!
  expect(stored().name).toBe('Cities over 1 Million')
  const names = stored().layer!.fields!.map(({ name }) => name)
  expect(names.slice(0, 2)).toEqual(['OBJECTID', 'NAME'])
  expect(names).toContain('POPULATION')
  expect(names).not.toContain('LOST')

  const table = page.displayFieldsTable
  const row = table.getRows().find((entry) => table.entryOf(entry)!.id === 'great-cities')!
  await userEvent.click(row.querySelector('[data-action="edit"]')!)
  await expect.poll(dialog).toBeTruthy()
  const boxes = dialog().querySelectorAll<HTMLElement>('tbody [role="checkbox"]')
  await userEvent.click(boxes[1]!)
  await userEvent.click(dialog().querySelectorAll<HTMLElement>('tbody [data-action="down"]')[0]!)
  await userEvent.click(button(nls.ok))
  expect(stored().layer!.fields!.slice(0, 2)).toEqual([
    { name: 'NAME', alias: 'Called', show: true },
    { name: 'OBJECTID', alias: 'Number', show: true },
  ])
})

test('if the framework opens the table, the page only shows whether it opens at the start', async () => {
  const config = { layerInfos: [], initiallyExpand: false }
  const page = await open('monuments', config, { isOnScreen: false, openAtStart: true })
  await expect.poll(() => page.expand.getValue()).toBe(true)
  page.expand.boxNode.click()
  expect(page.expand.getValue()).toBe(true)
  expect(getSavedConfig(page).initiallyExpand).toBe(false)
})

test('layers whose services are down are listed as unavailable, and keep their columns', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const services = inject('services')
  const world = 'server/rest/services/World/FeatureServer/0'
  const webMap = {
    baseMap: { baseMapLayers: [{ id: 'base', url: `${services}/server/rest/services/Light/MapServer` }] },
    operationalLayers: [
      { id: 'cities', title: 'Cities', url: `${services}/${world}`, layerType: 'OrluneFeatureLayer' },
      {
        id: 'away',
        title: 'Away',
        url: `${services}/switch/error:500/${world}`,
        layerType: 'OrluneFeatureLayer',
      },
    ],
  }
  const fields = [{ name: 'NAME', alias: 'Called', show: true }]
  const away = { id: 'away', name: 'Away', show: true, layer: { fields } }
  const page = await open(webMap, { layerInfos: [away, { ...away, id: 'gone' }] })
  expect(page.domNode.querySelector('[role=status]:not([hidden])')!.textContent).toContain('Away')
  const { layerInfos } = getSavedConfig(page)
  expect(layerInfos!.map(({ id }) => id)).toEqual(['cities', 'away', 'gone'])
  expect(layerInfos![1]).toEqual(away)
})
