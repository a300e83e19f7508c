import type CorvaneMap from 'corvane/map'
import { fillCell } from 'kesto/controls/grid/GridColumn'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, test } from 'vitest'
import type { FieldRecord, PopupInfo } from './AttributeTableConfig'
import utils from './utils'

test('lists layers before tables, and adds IDs to names that aren’t unique', async () => {
  const map: CorvaneMap = await openWebMap('demonstration')
  const infos = await utils.readLayerInfosFromMap(map)
  expect(infos.at(-1)!.id).toBe('comments')
  const projects = infos.find(({ id }) => id === 'projects')!
  infos.find(({ id }) => id === 'requests')!.title = projects.title
  const shown = await utils.readConfigLayerInfosFromMap(map, true, true)
  const names = shown.filter(({ title }) => title === projects.title).map(({ name }) => name)
  expect(names.sort()).toEqual(['Building Projects-projects', 'Building Projects-requests'])
  expect(shown.find(({ id }) => id === 'comments')!.name).toBe('Comments on Requests')
  expect(shown.some(({ id }) => id === 'land')).toBe(false)
  map.destroy()
})

test('an entry lists the pop-up’s fields that the layer has, and at least one of them is visible', () => {
  const fields = [{ name: 'A' }, { name: 'B' }]
  const getFields = (popupInfo: PopupInfo | null) =>
    utils.getConfigInfoFromLayerInfo({
      id: 'x',
      title: 'X',
      layerObject: { fields },
      isShowInMap: () => true,
      getUrl: () => '/x',
      getPopupInfo: () => popupInfo,
    } as unknown as LayerInfo).layer.fields
  const fieldInfos = ['Gone', 'B', 'A'].map((fieldName) => ({
    fieldName,
    label: `${fieldName}!`,
    visible: false,
  }))
  expect(getFields({ fieldInfos })).toMatchObject([
    { name: 'B', alias: 'B!', show: true },
    { name: 'A', show: false },
  ])
  expect(getFields({ fieldInfos: [] })).toBe(fields)
  expect([getFields(null), getFields({ description: '<p>', fieldInfos })]).toEqual([undefined, undefined])
})

test('hidden fields have hidden columns, users can’t show the ID column, and codes appear as names', () => {
  const domain = { codedValues: [{ code: 1, name: 'One' }] }
  const number = 'corvaneFieldTypeInteger'
  const fields: FieldRecord[] = [
    { name: 'ID', type: 'corvaneFieldTypeOID', show: false, _pk: true },
    { name: 'CODE', alias: 'Code', type: number, domain },
    { name: 'KIND', type: number, show: false },
    { name: 'SIZE', type: number, domain: { type: 'range' } },
    { name: 'LEVEL', type: number },
    { name: 'DAY', type: 'corvaneFieldTypeDate' },
  ]
  const subtypeDomain = { codedValues: [{ code: 1, name: 'First' }] }
  const types = [
    { id: 7, name: 'Seven', domains: { LEVEL: domain } },
    { id: 9, name: 'Nine', domains: { CODE: subtypeDomain } },
  ]
  const columns = utils.generateColumnsFromFields(null, fields, 'KIND', types, true)
  expect(Object.keys(columns)).toEqual(fields.map((_, index) => `field${index}`))
  const list = Object.values(columns)
  expect(list.map(({ hidden, unhidable }) => [hidden, unhidable])).toEqual([
    ...[
      [true, true],
      [false, false],
      [true, false],
    ],
    ...[
      [false, false],
      [false, false],
      [false, false],
    ],
  ])
  const record = { ID: 5, CODE: 1, KIND: 7, SIZE: 0, LEVEL: 1, DAY: 0 }
  expect(list.map(({ get }) => get?.(record))).toEqual([5, 'One', 'Seven', 0, 'One', undefined])
  // Some services return the IDs of subtypes as text.
  expect(columns['field4']!.get!({ ...record, KIND: '7' })).toBe('One')
  expect(list[4]!.get!({ KIND: 8, LEVEL: 1 })).toBe(1)
  expect(list[1]!.get!({ ...record, KIND: 9 })).toBe('First')
  expect(list[3]!.get!({})).toBe('')
  const [only] = Object.values(utils.generateColumnsFromFields(null, fields.slice(0, 1)))
  expect([only!.hidden, only!.unhidable]).toEqual([false, false])
})

test('lists can be merged by a key, and sorted like another list', () => {
  const items = [...'abcd'].map((key) => ({ key, value: 0 }))
  utils.merge(
    items,
    [
      { key: 'b', value: 2 },
      { key: 'x', value: 9 },
    ],
    'key',
    (item, { value }) => {
      item.value = value
    },
  )
  expect(items.map(({ value }) => value)).toEqual([0, 2, 0, 0])
  const ordered = utils.syncOrderWith(items, [{ key: 'c' }, { key: 'a' }], 'key')
  expect(ordered.map(({ key }) => key).join('')).toBe('cabd')
})

test('values of number and date fields are never treated as HTML', () => {
  const domain = { type: 'codedValue', codedValues: [{ code: 0, name: '<none>' }] }
  const fields = ['corvaneFieldTypeInteger', 'corvaneFieldTypeDate'].map((type, index) => ({
    name: `F${index}`,
    alias: '',
    type,
    domain,
    show: true,
  })) as unknown as FieldRecord[]
  for (const column of Object.values(utils.generateColumnsFromFields(null, fields))) {
    const cell = document.createElement('td')
    fillCell(cell, column, { F0: 0, F1: 0 })
    expect(cell.textContent).toBe('<none>')
  }
})
