import Extent from 'corvane/geometry/Extent'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import UniqueValueRenderer from 'corvane/renderers/UniqueValueRenderer'
import TimeExtent from 'corvane/TimeExtent'
import catchDownloads from 'kesto/export/downloads.fixture'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, test } from 'vitest'
import FeatureTable from './AttributeTable/_FeatureTable'
import nls from './AttributeTable/nls/strings.json'
import utils from './AttributeTable/utils'
import type ChartWidget from './Chart/Widget'
import type InfoSummary from './InfoSummary/Widget'
import type Legend from './Legend/Widget'
import openWidget from './openWidget.fixture'
import FieldFilter from './Summary/FieldFilter'
import type Summary from './Summary/Widget'

const years = (from: number, to: number) =>
  new TimeExtent(new Date(Date.UTC(from, 0)), new Date(Date.UTC(to, 0)))

/** Opens several tools for the same layer. `figures` returns the counts that they show. */
async function openTools(map: CorvaneMap, id: string) {
  const layerInfo = (await LayerInfos.getInstance(map, map.itemInfo)).find({ id })!
  const summary = await openWidget<Summary>('Summary', {
    map,
    config: { summaryLayer: { id, fields: [] }, showFeatureCount: true, displayCluster: false },
  })
  const record = { id, layer: layerInfo.title!, label: 'Monuments' }
  const openPanel = (symbolData: object) =>
    openWidget<InfoSummary>('InfoSummary', { map, config: { layerInfos: [{ ...record, symbolData }] } })
  const [plain, clustered] = [await openPanel({}), await openPanel({ clusteringEnabled: true })]
  const configedInfo = utils.getConfigInfoFromLayerInfo(layerInfo)
  const table = new FeatureTable({ map, layerInfo, configedInfo, nls })
  table.active()
  table.placeAt(summary.domNode)
  await table.startQuery()
  const countIn = ({ domNode }: InfoSummary) => domNode.querySelector('.recNum')!
  const textOf = (widget: InfoSummary) =>
    countIn(widget).ariaBusy === 'false' ? Number(countIn(widget).textContent!.replace(/\D/g, '')) : null
  return {
    table,
    figures: () => [summary.sumData[0], textOf(plain), textOf(clustered), table.grid!.rowCount],
  }
}

test('all tools count the same features, even with filters, a time range, and limited responses', async () => {
  const map = await openWebMap('monuments')
  const layer = map.getLayer('monuments-4') as FeatureLayer
  layer.setDefinitionExpression('OBJECTID <= 800')
  layer.show()
  await map.setExtent(new Extent(-96.8, 40.7, -96.6, 40.9, 4326), true)
  const { table, figures } = await openTools(map, layer.id)
  const inEachTool = (count: number) => [count, count, count, count]
  await expect.poll(figures).toEqual(inEachTool(800))

  const field = (name: string) => layer.fields.find((candidate) => candidate.name === name)!
  const [first, second] = [new FieldFilter(layer, field('KIND')), new FieldFilter(layer, field('PAGE'))]
  first.select('house')
  map.setTimeExtent(years(1950, 2000))
  const count = await layer.queryCount({ timeExtent: years(1950, 2000) })
  expect(count).toBeGreaterThan(40)
  expect(count).toBeLessThan(200)
  await expect.poll(figures).toEqual(inEachTool(count))
  // The panel with clusters has hidden the layer.
  layer.show()
  const countDrawn = () => layer.graphics.length
  await expect.poll(countDrawn).toBe(count)

  const symbol = { type: 'corvaneSMS', style: 'corvaneSMSCircle', size: 8, color: [200, 0, 0, 255] }
  // A chart has its own filter, which starts as the layer's.
  const filter = { expr: 'OBJECTID <= 800' }
  const chart = {
    filter,
    name: 'Kinds',
    mode: 'count',
    categoryField: 'KIND',
    bar: {},
    symbol,
    url: layer.url,
  }
  const charts = await openWidget<ChartWidget>('Chart', { map, config: { charts: [chart] } })
  charts.domNode.querySelector<HTMLElement>('.single-chart')!.click()
  await expect.poll(() => charts.currentAttrs).toBeTruthy()
  charts._onBtnApplyClicked()
  const countCharted = () => charts.previewArgs?.featureSet.features.length
  await expect.poll(countCharted).toBe(count)

  // The legend contains the symbol of every visible feature.
  const kinds = await first.readChoices(new AbortController().signal)
  const infos = kinds.map(([value], index) => ({ value, symbol: { ...symbol, color: [index, 0, 90, 255] } }))
  layer.setRenderer(new UniqueValueRenderer({ type: 'uniqueValue', field1: 'KIND', uniqueValueInfos: infos }))
  const legend = await openWidget<Legend>('Legend', { map })
  const countInLegend = () => {
    const colors = [...legend.domNode.querySelectorAll('svg *')].map((part) => getComputedStyle(part).fill)
    const symbols = layer.graphics.map((feature) => layer.renderer!.getSymbol(feature))
    return symbols.filter((one) => one && colors.includes(`rgb(${one.color!.toRgb().join(', ')})`)).length
  }
  await expect.poll(countInLegend).toBe(count)

  const files = catchDownloads()
  await table.exportToCSV()
  expect((await files[0]!.text).trim().split('\r\n')).toHaveLength(count + 1)

  // Each filter can be removed separately, in any order.
  second.select('none')
  await expect.poll(figures).toEqual(inEachTool(0))
  first.select('')
  second.select('')
  map.setTimeExtent(null)
  await expect.poll(figures).toEqual(inEachTool(800))
  table.destroy()
})
