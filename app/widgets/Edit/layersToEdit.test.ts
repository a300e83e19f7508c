import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterEach, beforeEach, expect, test } from 'vitest'
import openWidget from '../openWidget.fixture'
import type { FieldEntry, LayerEntry } from './EditConfig'
import layersToEdit from './layersToEdit'

let map: CorvaneMap
let layerInfos: LayerInfos
beforeEach(async () => {
  map = await openWebMap('public-space')
  layerInfos = await LayerInfos.getInstance(map, map.itemInfo)
})
afterEach(() => map?.destroy())

const editableIds = (configured?: LayerEntry[]) =>
  layersToEdit(configured, map, layerInfos).map(({ featureLayer }) => featureLayer.id)

test('offers visible, editable layers: those in the list, all if it is empty, and none without a list', () => {
  expect(editableIds([])).toEqual(['requests', 'signs', 'furniture', 'lamps', 'closures', 'greenery'])
  expect(editableIds()).toEqual([])
  map.getLayer('signs')!.hide()
  expect(editableIds([])).not.toContain('signs')

  const { url } = map.getLayer('lamps') as FeatureLayer
  const configured = [{ id: 'greenery' }, { url: url!.toUpperCase() }, { id: 'gone' }, { id: 'signs' }, {}]
  const entries = configured.map((featureLayer) => ({ featureLayer }))
  const before = structuredClone(entries)
  expect(editableIds(entries)).toEqual(['greenery', 'lamps'])
  expect(entries).toEqual(before)
})

test('shows a message if none of the configured layers is on the map', async () => {
  const layerInfos = [{ featureLayer: { id: 'elsewhere' } }]
  const { domNode } = await openWidget('Edit', { map, config: { editor: { layerInfos } } })
  await expect.poll(() => domNode.textContent).toContain('no layers that you can edit with this tool')
})

test('shows the configured fields in their order, otherwise those of the web map', () => {
  const popupFields = (layerInfos.getLayerInfoByTopLayerId('requests')!.getPopupInfo() as PopupInfo)
    .fieldInfos!
  const [first, second, third] = popupFields as [FieldEntry, FieldEntry, FieldEntry]
  Object.assign(first, { visible: false, isEditable: false })
  Object.assign(second, { visible: true, isEditable: false, format: { places: 1 } })
  Object.assign(third, { visible: false, isEditable: true })
  const fieldsOf = (fieldInfos?: FieldEntry[]) =>
    layersToEdit([{ featureLayer: { id: 'requests' }, fieldInfos }], map, layerInfos)[0]!.fieldInfos
  const [all] = layersToEdit([], map, layerInfos)
  const names = all!.fieldInfos!.map(({ fieldName }) => fieldName)
  expect(names.slice(0, 2)).toEqual([second.fieldName, third.fieldName])

  const toEntry = ({ fieldName }: FieldEntry, changes: Partial<FieldEntry> = {}) => ({
    fieldName,
    ...changes,
  })
  const unknown = { fieldName: 'ELSEWHERE', label: 'Elsewhere' }
  expect(
    fieldsOf([unknown, toEntry(third), toEntry(second, { label: 'Two', isEditable: true }), toEntry(first)]),
  ).toEqual([
    unknown,
    expect.objectContaining({ fieldName: third.fieldName, isEditable: undefined }),
    expect.objectContaining({ label: 'Two', isEditable: true, format: { places: 1 } }),
  ])
  const hidden = [toEntry(second, { visible: false, isEditable: false })]
  expect(fieldsOf([...hidden, toEntry(first, { visible: true })])).toHaveLength(1)
  expect([fieldsOf(hidden), fieldsOf()]).toEqual([hidden, undefined])
})
