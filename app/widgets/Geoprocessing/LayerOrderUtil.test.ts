import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterEach, expect, test, vi } from 'vitest'
import type { GPParamConfig } from './GPWidgetConfig'
import LayerOrderUtil from './LayerOrderUtil'

const createFeatureParam = (name: string, more: Partial<GPParamConfig> = {}) => ({
  name,
  dataType: 'GPFeatureRecordSetLayer',
  ...more,
})
const names = ['A', 'B', 'C']
const outputParams = [...names.map((name) => createFeatureParam(name)), { name: 'n', dataType: 'GPLong' }]
const inputParams = [
  createFeatureParam('I', { featureSetMode: 'draw' }),
  createFeatureParam('L', { featureSetMode: 'layers' }),
]
const signal = new AbortController().signal

afterEach(() => vi.restoreAllMocks())

test('results are above inputs by default', () => {
  const config = { outputParams, inputParams }
  const order = new LayerOrderUtil(config)
  expect(config).toMatchObject({ layerOrder: ['A', 'B', 'C', 'I', 'L'] })
  expect(order.getCandidateParamNames(true)).toEqual(['A', 'B', 'C', 'I'])
  expect(order.getOrderableInput()).toEqual(['I'])
  expect(order.getOrderableOutput()).toEqual(names)
  const mapServerOrder = new LayerOrderUtil({ ...config, useResultMapServer: true })
  expect(mapServerOrder.getCandidateParamNames(true)).toEqual(['I'])
  expect(mapServerOrder.getOrderableOutput()).toEqual([])
  expect(() => order.calculateLayerIndex('A', 'w')).toThrow('The map cannot be null')
  expect(new LayerOrderUtil(null).getCandidateParamNames(false)).toEqual([])
})

const note = (id: string) => ({
  id,
  layerDefinition: { geometryType: 'corvaneGeometryPoint', name: id, fields: [] },
  featureSet: { geometryType: 'corvaneGeometryPoint', features: [] },
})

test('layers end up in the configured order below the map notes, in whatever order they are added', async () => {
  const operationalLayers = [
    { id: 'mapNotes_1', title: 'Notes', featureCollection: { layers: [note('low'), note('high')] } },
  ]
  const map = await openWebMap({ baseMap: {}, operationalLayers })
  const notes = [...map.graphicsLayerIds]
  expect(notes).toHaveLength(2)
  const orders = [
    ['A', 'B', 'C'],
    ['A', 'C', 'B'],
    ['B', 'A', 'C'],
    ['B', 'C', 'A'],
    ['C', 'A', 'B'],
    ['C', 'B', 'A'],
  ]
  for (const arrival of orders) {
    const layers = arrival.map((name) => new GraphicsLayer({ id: `w${name}` }))
    // Add all layers at once, so that all of them have to wait for the map's layer model.
    await Promise.all(
      layers.map((layer, index) =>
        new LayerOrderUtil({ outputParams }, map).addLayer(layer, arrival[index]!, 'w', signal),
      ),
    )
    expect(map.graphicsLayerIds).toEqual(['wC', 'wB', 'wA', ...notes])
    for (const layer of layers) map.removeLayer(layer)
  }

  const consoleError = vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  const unlisted = new GraphicsLayer({ id: 'wX' })
  await new LayerOrderUtil({ layerOrder: ['A'] }, map).addLayer(unlisted, 'X', 'w', signal)
  expect(map.graphicsLayerIds.at(-1)).toBe('wX')
  expect(consoleError).toHaveBeenCalledWith('Xcannot be found in the orderable params')

  const late = new GraphicsLayer({ id: 'wA' })
  const controller = new AbortController()
  const adding = new LayerOrderUtil({ outputParams }, map).addLayer(late, 'A', 'w', controller.signal)
  controller.abort()
  await adding
  expect(map.graphicsLayerIds).not.toContain('wA')
  map.destroy()
})
