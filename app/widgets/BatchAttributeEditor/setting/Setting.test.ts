import FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import getSavedConfig from 'kesto/getSavedConfig.fixture'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterEach, expect, inject, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type BatchConfig from '../BatchConfig'
import nls from './nls/strings.json'
import Setting from './Setting'
import templateString from './Setting.html?raw'
import './css/style.css'

let map: CorvaneMap
afterEach(() => map.destroy())

async function open(config: BatchConfig): Promise<Setting> {
  map = await openWebMap('public-space')
  const page = new Setting({ id: 'batch', nls, templateString, map, config })
  document.getElementById(kestoConfig.layoutId)!.append(page.domNode)
  page.postCreate()
  page.startup()
  return page
}

const getCheckBox = (page: Setting, title: string) =>
  page
    .layersTable!.getRows()
    .find((row) => page.layersTable!.entryOf(row)!.title === title)!
    .querySelector<HTMLElement>('[role="checkbox"]')!
const serviceUrl = `${inject('services')}/server/rest/services/PublicSpace/FeatureServer`
const symbol = { type: 'corvaneSMS', style: 'corvaneSMSSquare', size: 7, color: [1, 2, 3, 255] }
const stored: BatchConfig = {
  selectByShape: false,
  selectByFeature: false,
  selectByFeatureQuery: true,
  toggleLayersOnOpen: true,
  selectByLayer: {
    id: 'furniture',
    name: 'Street Furniture',
    url: `${serviceUrl}/1`,
    queryField: 'STATE',
    selectionSymbol: symbol,
  },
  updateLayers: [
    { id: 'signs', name: 'Signs', url: `${serviceUrl}/0`, queryField: 'STATE', selectionSymbol: symbol },
  ],
  commonFields: [
    { alias: 'How it is', name: 'STATE' },
    { alias: 'What it says', name: 'SIGN' },
  ],
}

test('stored settings are saved unchanged', async () => {
  const page = await open(structuredClone(stored))
  expect(getSavedConfig(page)).toEqual(stored)
  for (const title of [nls.tabs.fields, nls.tabs.layers, nls.tabs.selection])
    page.tabContainer.selectTab(title)
  expect(getSavedConfig(page)).toEqual(stored)
})

test('a layer that is no longer editable is removed from the settings, and the fields of the others stay', async () => {
  const isEditable = vi.spyOn(FeatureLayer.prototype, 'isEditable')
  isEditable.mockImplementation(function (this: FeatureLayer) {
    return this.id !== 'furniture'
  })
  const { commonFields, updateLayers } = structuredClone(stored)
  const furniture = { id: 'furniture', name: 'Street Furniture' }
  const page = await open({ selectByShape: true, commonFields, updateLayers: [furniture, ...updateLayers!] })
  expect(getSavedConfig(page)).toMatchObject({ commonFields, updateLayers })
  isEditable.mockRestore()
})

test('a layer and a field are required, and only fields that all selected layers have are listed', async () => {
  const page = await open({})
  const getError = () => page.domNode.querySelector('.error')!.textContent
  expect(page.getConfig()).toBe(false)
  expect(getError()).toBe(nls.errorOnOk)
  page.tabContainer.selectTab(nls.tabs.fields)
  expect(getError()).toBe(nls.page2.noLayersSelected)
  expect(page.tabContainer.getSelectedTitle()).toBe(nls.tabs.layers)
  await userEvent.click(getCheckBox(page, 'Signs'))
  await userEvent.click(getCheckBox(page, 'Street Furniture'))
  page.tabContainer.selectTab(nls.tabs.fields)
  const rows = page.commonFieldsTable.getRows()
  const state = rows.find((row) => page.commonFieldsTable.entryOf(row)!.name === 'STATE')!
  expect(rows.some((row) => page.commonFieldsTable.entryOf(row)!.name === 'SIGN')).toBe(false)
  expect(page.getConfig()).toBe(false)
  page.tabContainer.selectTab(nls.tabs.fields)
  await userEvent.click(
    page.commonFieldsTable.getRows()[rows.indexOf(state)]!.querySelector('[role="checkbox"]')!,
  )
  expect(getSavedConfig(page)).toMatchObject({
    selectByShape: true,
    selectByLayer: {},
    updateLayers: [
      { id: 'furniture', queryField: null, selectionSymbol: { type: 'corvaneSMS' } },
      { id: 'signs' },
    ],
    commonFields: [{ name: 'STATE' }],
  })
})
