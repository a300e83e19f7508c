import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, it } from 'vitest'
import { openSetting } from '../../openWidget.fixture'
import type SummaryConfig from '../SummaryConfig'
import nls from './nls/strings.json'
import type Setting from './Setting'

const stored: SummaryConfig = {
  theirs: { kept: true },
  summaryLayer: {
    id: 'projects',
    name: 'Building Projects',
    url: 'projects',
    layerUrl: `${inject('services')}/server/rest/services/CityProjects/FeatureServer/1`,
    filterField: 'LAND_USE',
    fields: [
      { type: 'MAX', label: 'Largest <b>budget</b>', field: 'BUDGET' },
      { type: 'SUM', label: '', field: 'BUDGET' },
    ],
  },
  showFeatureCount: false,
  featureCountLabel: 'Projects',
  displayCluster: true,
}

const open = async (map: string | object, config: SummaryConfig) =>
  openSetting<Setting>('Summary', { map: await openWebMap(map), config: structuredClone(config) })

const selectValue = (select: HTMLSelectElement, value: string) => {
  select.value = value
  select.dispatchEvent(new Event('change'))
}
const optionTexts = (select: Element) => [...(select as HTMLSelectElement).options].map(({ text }) => text)

it('saves the stored settings unchanged, and lists the fields of each layer', async () => {
  const page = await open('demonstration', stored)
  expect(page.getConfig()).toEqual(stored)
  const { selectLayer, filterSelect, domNode } = page
  expect(optionTexts(selectLayer)).toEqual(['Building Projects', 'Bicycle Routes', 'Citizen Requests'])
  expect(page.featureCountLabel.inputNode.readOnly).toBe(true)
  page.showFeatureCount.check()
  expect([page.featureCountLabel.inputNode.readOnly, page.featureCountLabel.value]).toEqual([
    false,
    'Projects',
  ])

  selectValue(selectLayer, 'requests')
  expect(optionTexts(filterSelect)[0]).toBe('-')
  domNode.querySelector<HTMLElement>('.fields > .kesto-btn')!.click()
  expect(optionTexts(domNode.querySelector('.field select')!)).not.toContain('OBJECTID')
  selectValue(selectLayer, 'projects')
  expect(page.getConfig()).toEqual({ ...stored, showFeatureCount: true })
  selectValue(selectLayer, 'bicycle-routes')
  expect(page.getConfig()).toMatchObject({
    summaryLayer: { id: 'bicycle-routes', name: 'Bicycle Routes', url: 'bicycle-routes', fields: [] },
  })
})

it('keeps a layer and fields that no longer exist', async () => {
  const summaryLayer = { ...stored.summaryLayer, id: 'gone', url: 'gone', name: 'Gone', layerUrl: '/gone' }
  const missing = { ...stored, summaryLayer }
  const page = await open('demonstration', missing)
  expect(page.getConfig()).toEqual(missing)
  expect(page.selectLayer.selectedOptions[0]!.text).toBe('Not on this map: Gone')
  const old = structuredClone(stored)
  Object.assign(old.summaryLayer!, {
    filterField: 'OLD',
    fields: [{ type: 'AVG', label: 'Old', field: 'OLDER' }],
  })
  expect((await open('demonstration', old)).getConfig()).toEqual(old)
})

it('another layer has no filter at first, even if it has a column such as 2024', async () => {
  const layerDefinition = {
    geometryType: 'corvaneGeometryPoint',
    fields: [{ name: '2024', type: 'corvaneFieldTypeInteger' }],
  }
  const layer = { id: 'years', layerDefinition, featureSet: { features: [] } }
  const webMap = { baseMap: {}, operationalLayers: [{ id: 'a', featureCollection: { layers: [layer] } }] }
  const page = await open(webMap, stored)
  selectValue(page.selectLayer, 'years')
  expect(page.getConfig()).toMatchObject({ summaryLayer: { id: 'years', filterField: '' } })
})

it('lists the layers of a collection separately, and shows a message if there is no layer', async () => {
  const page = await open('every-kind', {})
  expect(optionTexts(page.selectLayer).slice(0, 3)).toEqual(['Sketch', 'Sketch: 1', 'Sketch: 2'])
  expect(page.getConfig()).toMatchObject({ summaryLayer: { id: 'sketch_0' } })

  const empty = await open('light-base-map', { showFeatureCount: true })
  const message = document.querySelector<HTMLElement>('.kesto-message')!
  expect(message.textContent).toContain(nls.missingLayerInWebMap)
  message.querySelector<HTMLElement>('.kesto-btn')!.click()
  expect(empty.getConfig()).toEqual({
    summaryLayer: { fields: [] },
    featureCountLabel: nls.count,
    showFeatureCount: true,
    displayCluster: false,
  })
})
