import type CorvaneMap from 'corvane/map'
import getSavedConfig from 'kesto/getSavedConfig.fixture'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterEach, expect, inject, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { EditorConfig, LayerEntry } from '../EditConfig'
import nls from './nls/strings.json'
import Setting from './Setting'
import templateString from './Setting.html?raw'
import simpleFieldInfos from './simpleFieldInfos'
import './css/style.css'

let map: CorvaneMap
afterEach(() => map?.destroy())

async function open(editor: EditorConfig, webMap = 'public-space', count = 6): Promise<Setting> {
  map = await openWebMap(webMap)
  const page = new Setting({ nls, templateString, map, config: { editor } })
  document.getElementById(kestoConfig.layoutId)!.append(page.domNode)
  page.postCreate()
  page.startup()
  await expect.poll(() => getSavedConfig(page) && page.layersTable.getRows().length).toBe(count)
  return page
}

const idsOf = (page: Setting) =>
  getSavedConfig(page).editor.layerInfos?.map(({ featureLayer }) => featureLayer.id)
const boxes = (page: Setting, name: string) => [
  ...page.layersTable.domNode.querySelectorAll<HTMLElement>(`tbody .${name} [role="checkbox"]`),
]
const dialog = () => document.querySelector<HTMLElement>('.kesto-popup')!
const press = (text: string) =>
  userEvent.click([...dialog().querySelectorAll('button')].find(({ textContent }) => textContent === text)!)

test('an empty list stands for all layers, and a missing list for none', async () => {
  const page = await open({ layerInfos: [], enableUndoRedo: true })
  expect(idsOf(page)).toEqual(['requests', 'signs', 'furniture', 'lamps', 'closures', 'greenery'])
  const copy = structuredClone(getSavedConfig(page))
  expect(copy.editor).toMatchObject({
    toolbarVisible: false,
    enableUndoRedo: true,
    useFilterEdit: false,
    toolbarOptions: { mergeVisible: false, cutVisible: false, reshapeVisible: false },
  })
  page.setConfig(structuredClone(copy))
  await expect.poll(() => page.layersTable.getRows().length).toBe(6)
  expect(getSavedConfig(page)).toEqual(copy)
  for (const box of boxes(page, 'editable')) box.click()
  expect(getSavedConfig(page).editor).not.toHaveProperty('layerInfos')
})

test('keeps layers that are identified by their URL, and those whose service doesn’t respond', async () => {
  const server = `${inject('services')}/server/rest/services`
  const byUrl = { url: `${server}/PUBLICSPACE/FeatureServer/1` }
  const elsewhere = { featureLayer: { url: `${server}/Elsewhere/FeatureServer/0` }, note: 'kept' }
  const otherMapEntry = { featureLayer: { id: 'of-another-map' } }
  const layerInfos: LayerEntry[] = [
    elsewhere,
    { featureLayer: byUrl, fieldInfos: [{ fieldName: 'STATE', label: 'How it is', isEditable: true }] },
    otherMapEntry,
  ]
  const page = await open({ layerInfos })
  const [furniture, ...kept] = getSavedConfig(page).editor.layerInfos!
  expect(furniture).toMatchObject({ featureLayer: byUrl, disableGeometryUpdate: false })
  expect(furniture!.fieldInfos![0]).toMatchObject({ fieldName: 'STATE', label: 'How it is', visible: true })
  expect(furniture!.fieldInfos!.length).toBeGreaterThan(5)
  expect(kept).toEqual([elsewhere, otherMapEntry])
  await expect
    .element(page.domNode.querySelector<HTMLElement>('[data-attach-point="missingLayersNode"]')!)
    .toBeVisible()
})

test('missing layers can be deleted, even on a map without editable layers', async () => {
  const page = await open({ layerInfos: [{ featureLayer: { id: 'gone' } }] }, 'great-cities', 0)
  expect(idsOf(page)).toEqual(['gone'])
  await userEvent.click(page.domNode.querySelector('[data-attach-point="missingLayersNode"] button')!)
  expect(getSavedConfig(page).editor).not.toHaveProperty('layerInfos')
})

test('the dialog hides and sorts a layer’s fields, and Cancel changes nothing', async () => {
  const page = await open({ layerInfos: [] })
  const fields = () => getSavedConfig(page).editor.layerInfos![2]!.fieldInfos!
  const before = structuredClone(fields())
  const edit = async (...clicks: string[]) => {
    await userEvent.click(page.layersTable.getRows()[2]!.querySelector('[data-action="edit"]')!)
    await expect.poll(dialog).toBeTruthy()
    const row = [...dialog().querySelectorAll('tbody tr')].find(({ textContent }) =>
      /MODEL/.test(textContent!),
    )!
    for (const selector of clicks) await userEvent.click(row.querySelector(selector)!)
    return row
  }
  const boxOf = (name: string) => `.${name} [role="checkbox"]`
  await edit(boxOf('display'))
  await press(kestoNls.common.cancel)
  await expect.poll(dialog).toBeNull()
  expect(fields()).toEqual(before)

  // Hidden fields can't be edited.
  const row = await edit(boxOf('display'), '[data-action="up"]')
  await expect.poll(() => row.querySelector(boxOf('editable'))!.ariaChecked).toBe('false')
  await press(kestoNls.common.ok)
  const index = before.findIndex(({ fieldName }) => fieldName === 'MODEL')
  expect(fields()[index - 1]).toEqual({
    fieldName: 'MODEL',
    label: 'Model',
    visible: false,
    isEditable: false,
  })
})

test('offers the pop-up’s fields that support editing, or the layer’s fields if there is no pop-up', () => {
  const field = (name: string, alias: string, editable: boolean) => ({ name, alias, editable }) as never
  const layer = { fields: [field('OBJECTID', '', false), field('A', 'a', true), field('BY', 'by', false)] }
  const a = { fieldName: 'A', label: 'a', isEditable: true, visible: true }
  const key = { fieldName: 'OBJECTID', label: 'OBJECTID', isEditable: null, visible: true }
  expect(simpleFieldInfos(layer, null)).toEqual([key, a])
  const webMapField = {
    fieldName: 'A',
    label: 'Map',
    isEditable: false,
    visible: true,
    isEditableOnLayer: true,
  }
  const { isEditableOnLayer: _, ...expected } = webMapField
  expect(simpleFieldInfos(layer, [webMapField, { fieldName: 'expression/1' }])).toEqual([expected])
  const configured = [{ fieldName: 'LOST' }, { fieldName: 'A', label: 'mine' }]
  expect(simpleFieldInfos(layer, null, configured)).toEqual([
    { fieldName: 'A', label: 'mine', visible: true },
    key,
  ])
})

test('on a map without editable layers, the list stays empty and still stands for all layers', async () => {
  const page = await open({ layerInfos: [] }, 'great-cities', 0)
  await expect.poll(() => getSavedConfig(page).editor).toHaveProperty('useFilterEdit')
  expect(getSavedConfig(page).editor.layerInfos).toEqual([])
})
