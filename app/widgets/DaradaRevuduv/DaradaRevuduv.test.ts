import Point from 'corvane/geometry/Point'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import type CorvaneMap from 'corvane/map'
import jsapi from 'corvane/nls/jsapi'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import example from '../../configs/review.json'
import exampleConfig from '../exampleConfig.fixture'
import openWidget from '../openWidget.fixture'
import nls from './nls/strings.json'
import type ReportConfig from './ReportConfig'
import type Widget from './Widget'

const services = inject('services')
const config = exampleConfig<ReportConfig>(example, 'report')

const open = async (changes: ReportConfig = {}, webMap: object | string = 'data-review') => {
  const map = await openWebMap(webMap)
  const widget = await openWidget<Widget>('DaradaRevuduv', { map, config: { ...config, ...changes } })
  return { map, widget }
}

function click(map: CorvaneMap, mapPoint: Point): void {
  map.emit('click', { mapPoint, screenPoint: map.toScreen(mapPoint), pointerType: 'mouse' } as never)
}

async function expectMessage(text: string): Promise<void> {
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent(text)
  await userEvent.click(page.getByRole('button', { name: 'OK', exact: true }))
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBe(null)
}

const selectLayer = (text: string) =>
  userEvent.selectOptions(page.getByLabelText(nls.chooseALayer).first(), text)

test('only a single feature that is visible on the map can be selected', async () => {
  const { map, widget } = await open()
  const signs = map.getLayer('signs') as FeatureLayer
  const { features } = await signs.queryFeatures({ where: '1=1', returnGeometry: true })
  const { geometry } = features[0]!
  const { x, y } = geometry as Point
  await selectLayer('Signs')
  signs.setDefinitionExpression('1=0')
  const point = new Point(x, y, map.spatialReference)
  click(map, point)
  await expectMessage(nls.noFeatureSelected)
  signs.setDefinitionExpression(null)
  // When zoomed out, a click hits several features.
  await map.setLevel(8)
  click(map, point)
  await expectMessage(nls.manyFeaturesSelected)
  expect(widget.selectFeatureDialog.selectionToolbar!._geometryType).toBe('point')
  await selectLayer('Hydrants')
  const service = new QueryTask(`${services}/server/rest/services/Hydrants/MapServer/0`)
  const found = await service.execute(new Query({ where: '1=1', returnGeometry: true }))
  const hydrants = map.getLayer('hydrants') as OrluneDynamicMapServiceLayer
  hydrants.setVisibleLayers([-1])
  click(map, found.features[0]!.geometry as Point)
  await expectMessage(nls.noFeatureSelected)
})

test('a message appears if a service fails, or if the map lacks a layer', async () => {
  const missing = { ...config.layers![0]!, id: 'gone', label: 'Gone', alias: 'Gone', url: `${services}/gone` }
  const { map, widget } = await open({ layers: [...config.layers!, missing] })
  await expect.element(page.getByText('Not on this map: Gone')).toBeVisible()
  expect([...widget.selectFeatureDialog.selectLayer.options].map(({ text }) => text)).not.toContain('Gone')
  await selectLayer('Hydrants')
  const originalFetch = globalThis.fetch
  const fetchSpy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, options) => {
    return /identify/.test(String(url)) ? new Response('', { status: 500 }) : originalFetch(url, options)
  })
  click(map, new Point(-96.7, 40.81, { wkid: 4326 }))
  await expectMessage(nls.errorIdentify)
  fetchSpy.mockRestore()
  map.removeLayer(map.getLayer('signs')!)
  await selectLayer('Signs')
  await expectMessage(nls.errorMapService)
})

test('features that are stored in the web map can be reported like any others', async () => {
  const createLayer = (geometryType: string, geometry: object) => ({
    layerDefinition: {
      geometryType: `corvaneGeometry${geometryType}`,
      objectIdField: 'ID',
      fields: [{ name: 'ID', type: 'corvaneFieldTypeOID' }],
    },
    featureSet: { features: [{ attributes: { ID: 1 }, geometry }] },
  })
  const bench = { x: 5, y: 5, spatialReference: { wkid: 102100 } }
  const far = [0, 8e6]
  const path = { paths: [[far, [1e6, 8e6]]], spatialReference: { wkid: 102100 } }
  const layers = [createLayer('Polyline', path), createLayer('Point', bench)]
  const notes = {
    id: 'notes',
    title: 'Notes',
    layerType: 'OrluneFeatureLayer',
    featureCollection: { layers },
  }
  const { map, widget } = await open(
    { layers: [{ ...notes, label: 'Notes', alias: 'Notes', show: true }] },
    { baseMap: {}, operationalLayers: [notes] },
  )
  await selectLayer('Notes')
  click(map, new Point(bench))
  await expect.poll(() => widget.selectFeatureDialog.infoWindowContent).toBeTruthy()
})

test('switching tabs resets the form, and a closed widget no longer takes clicks on the map', async () => {
  const { map, widget } = await open()
  const { addPoint } = jsapi.toolbars.draw
  expect(map.showInfoWindowOnClick).toBe(false)
  await selectLayer('Signs')
  expect(jsapi.toolbars.draw.addPoint).toBe(nls.selectFeatureMapPoint)
  const tool = widget.selectFeatureDialog.selectionToolbar!
  await userEvent.click(page.getByRole('tab', { name: nls.draw }))
  expect([tool._geometryType, map.showInfoWindowOnClick]).toEqual([null, true])
  await userEvent.click(page.getByRole('tab', { name: nls.select }))
  expect(widget.selectFeatureDialog.selectLayer.value).toBe('')
  await selectLayer('Signs')
  widget.setState('closed')
  widget.onClose()
  expect([tool._geometryType, map.showInfoWindowOnClick, jsapi.toolbars.draw.addPoint]).toEqual([
    ...[null, true, addPoint],
  ])
  widget.setState('opened')
  widget.onOpen()
  expect(tool._geometryType).toBe('point')
})

test('if the configured layers aren’t on this map, the map’s own layers are listed', async () => {
  const counties = {
    ...config.layers![0]!,
    label: 'Counties',
    alias: 'Counties',
    url: `${services}/counties`,
  }
  const { widget } = await open({ layers: [counties] })
  const labels = [...widget.selectFeatureDialog.selectLayer.options].map(({ text }) => text)
  expect(labels).toContain('Signs')
  expect(labels).not.toContain('Counties')
})

test('a message appears if no service is configured', async () => {
  await open({ vqsUrl: '' })
  await expect.element(page.getByText(nls.noService)).toBeVisible()
})
