import type FeatureLayer from 'corvane/layers/FeatureLayer'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget from '../openWidget.fixture'
import type Widget from './Widget'

test('a layer that is added late is shown and hidden with the widget, too', async () => {
  const map = await openWebMap('public-space')
  onTestFinished(() => map.destroy())
  const lamps = map.getLayer('lamps') as FeatureLayer
  map.removeLayer(lamps)
  lamps.setVisibility(false)
  const updateLayers = [{ id: 'lamps', name: 'Street Lamps' }]
  const widget = await openWidget('BatchAttributeEditor', {
    map,
    config: { updateLayers, toggleLayersOnOpen: true },
  })
  map.addLayer(lamps)
  expect(lamps.visible).toBe(true)
  widget.setState('closed')
  widget.onClose()
  expect(lamps.visible).toBe(false)
})

test('if the stored ID belongs to another layer on this map, the layer is found by its title', async () => {
  const map = await openWebMap('public-space')
  onTestFinished(() => map.destroy())
  const updateLayers = [{ id: 'greenery', name: 'Signs' }]
  const widget = await openWidget<Widget>('BatchAttributeEditor', { map, config: { updateLayers } })
  expect(widget.updateLayers.map(({ id }) => id)).toEqual(['signs'])
})

test('a layer that was renamed in the web map is found by its URL', async () => {
  const map = await openWebMap('public-space')
  onTestFinished(() => map.destroy())
  const updateLayers = [{ id: 'signs', name: 'Old Signs', url: (map.getLayer('signs') as FeatureLayer).url }]
  const widget = await openWidget<Widget>('BatchAttributeEditor', { map, config: { updateLayers } })
  expect(widget.updateLayers.map(({ id }) => id)).toEqual(['signs'])
})

test('the drawing tool stays active if it finds no features', async () => {
  const map = await openWebMap('public-space')
  const updateLayers = [{ id: 'lamps', name: 'Street Lamps' }]
  await openWidget('BatchAttributeEditor', { map, config: { updateLayers, selectByShape: true } })
  const tool = page.getByRole('button', { name: 'Point', exact: true })
  await userEvent.click(tool)
  await userEvent.click(map.surface, { position: { x: 3, y: 3 } })
  await expect.element(page.getByText('No editable features found.')).toBeVisible()
  await expect.element(tool).toHaveAttribute('aria-pressed', 'true')
})

test('keeps what another tool has selected since, and restores its symbol', async () => {
  const map = await openWebMap('public-space')
  onTestFinished(() => map.destroy())
  const signs = map.getLayer('signs') as FeatureLayer
  const symbol = new SimpleMarkerSymbol()
  signs.setSelectionSymbol(symbol)
  const updateLayers = [{ id: 'signs', name: 'Signs' }]
  const widget = await openWidget<Widget>('BatchAttributeEditor', { map, config: { updateLayers } })
  await widget._selectInShape({ where: '1=1' })
  await signs.selectFeatures({ objectIds: [1] })
  widget._clearResults()
  expect([signs.getSelectedFeatures().length, signs.getSelectionSymbol()]).toEqual([1, symbol])
})
