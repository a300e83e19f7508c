import Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type { FieldJSON } from 'corvane/layers/Field'
import openWebMap from 'kesto/openWebMap.fixture'
import trackRequests from 'toolkit/trackRequests.fixture'
import { expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget, { openSetting } from '../openWidget.fixture'
import describeResult from './describeResult'
import nls from './nls/strings.json'
import type { PopupField, QueryConfig, QueryTaskConfig, StoredQuery } from './QueryConfig'
import type Setting from './setting/Setting'
import VersionManager from './VersionManager'
import type Widget from './Widget'

const services = inject('services')

const createQuery = (layer: string, options: Partial<QueryTaskConfig> = {}): QueryTaskConfig => ({
  name: '<b>Monuments</b>',
  url: `${services}/server/rest/services/${layer}`,
  filter: { logicalOperator: 'AND', parts: [], expr: 'OBJECTID <= 2100' },
  popup: { title: '${NAME}', fields: [{ name: 'KIND', alias: 'Kind' }] },
  resultsSymbol: { type: 'corvaneSMS', style: 'corvaneSMSCircle', size: 9, color: [255, 0, 0, 255] } as never,
  objectIdField: 'OBJECTID',
  orderByFields: ['NAME ASC'],
  ...options,
})

async function open(...queries: StoredQuery[]): Promise<Widget> {
  const map = await openWebMap('monuments')
  const widget = await openWidget<Widget>('Query', { map, config: { queries }, height: 300 })
  widget.domNode.parentElement!.style.overflow = 'auto'
  return widget
}

const pressButton = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }))
const count = () => document.querySelector('.count')!.textContent
const items = () => [...document.querySelectorAll<HTMLElement>('.query-result-item')]
const titles = () => items().map((item) => item.querySelector('.result-item-title')!.textContent)

test('more results load when the user scrolls to the end of the list', async () => {
  const widget = await open(createQuery('Heritage/FeatureServer/0'))
  await pressButton('Monuments')
  await pressButton(nls.apply)
  await expect.poll(count).toBe('Results: 2,100')
  expect(widget.tempResultLayer!.graphics).toHaveLength(1000)
  for (let length = items().length; length < 2100; length = items().length) {
    // Items get their real height only once they are visible, which can push the end out of view again.
    const scrollToEnd = () => {
      items().at(-1)!.scrollIntoView()
      return items().length
    }
    await expect.poll(scrollToEnd).toBeGreaterThan(length)
  }
  expect(widget.tempResultLayer!.graphics).toHaveLength(2100)
  expect(titles()).toEqual([...titles()].sort((a, b) => (a! < b! ? -1 : 1)))

  const shape = new Graphic()
  widget.drawBox.addGraphic(shape)
  widget.onClose()
  expect([widget.tempResultLayer!.visible, widget.drawBox.drawLayer.graphics]).toEqual([false, []])
  widget.onOpen()
  expect([widget.tempResultLayer!.visible, widget.drawBox.drawLayer.graphics]).toEqual([true, [shape]])
})

test('results that are kept as a layer are complete, and each layer gets a unique name', async () => {
  const widget = await open(createQuery('Heritage/FeatureServer/1'))
  await pressButton('Monuments')
  await userEvent.click(page.getByLabelText(nls.keepAsLayer))
  const findLayer = (name: string) => {
    const { map } = widget
    return map.graphicsLayerIds.map((id) => map.getLayer(id)!).find((layer) => layer.name === name)
  }
  for (const suffix of ['', '_2']) {
    await pressButton(nls.apply)
    const layer = () => findLayer(`Monuments _Query result${suffix}`) as Widget['tempResultLayer'] | undefined
    await expect.poll(() => layer()?.graphics.length).toBe(2100)
    await pressButton(nls.back)
  }
})

test.for([
  { orderByFields: [], hasTime: false },
  { orderByFields: ['END_DATE DESC'], hasTime: true },
])(
  'results that are kept as a layer only follow the time slider if their time was read: %o',
  async ({ orderByFields, hasTime }) => {
    const popup = { title: '', fields: [{ name: 'START_DATE', alias: 'Start' }] }
    const filter = { logicalOperator: 'AND' as const, parts: [], expr: '1=1' }
    const { map } = await open(
      createQuery('Transportation/Traffic/FeatureServer/1', { popup, filter, orderByFields }),
    )
    await pressButton('Monuments')
    await userEvent.click(page.getByLabelText(nls.keepAsLayer))
    await pressButton(nls.apply)
    const findLayer = () =>
      map.graphicsLayerIds
        .map((id) => map.getLayer(id))
        .find((layer) => layer?.name?.startsWith('Monuments _'))
    await expect.poll(findLayer).toBeTruthy()
    expect(!!(findLayer() as FeatureLayer).timeInfo).toBe(hasTime)
  },
)

test('results that are kept as a layer are added to the map even if the user has started another query', async () => {
  const url = `${services}/switch/late:0,700/server/rest/services/Heritage/FeatureServer/0`
  const widget = await open(createQuery('', { name: 'Slow', url }), createQuery('Heritage/FeatureServer/0'))
  await pressButton('Slow')
  await userEvent.click(page.getByLabelText(nls.keepAsLayer))
  await pressButton(nls.apply)
  await pressButton(nls.back)
  await pressButton(nls.back)
  await pressButton('Monuments')
  await pressButton(nls.apply)
  await expect.poll(count).toBe('Results: 2,100')
  const getKeptCount = () => {
    const { map } = widget
    const layers = map.graphicsLayerIds.map((id) => map.getLayer(id)! as Widget['tempResultLayer'])
    return layers.find((layer) => layer!.name === 'Slow _Query result')?.graphics.length
  }
  await expect.poll(getKeptCount).toBe(2100)
  expect([count(), items().length]).toEqual(['Results: 2,100', 100])
})

test('a query that can’t be opened doesn’t block the others', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const url = `${services}/switch/error:500/server/rest/services/Heritage/FeatureServer/0`
  await open(createQuery('', { name: 'Broken', url }), createQuery('Heritage/FeatureServer/0'))
  await pressButton('Broken')
  await expect.element(page.getByText(nls.queryError)).toBeVisible()
  await pressButton('Monuments')
  await expect.element(page.getByRole('button', { name: nls.apply })).toBeVisible()
  await pressButton(nls.back)
  await expect.element(page.getByText(nls.queryError)).not.toBeInTheDocument()
})

test('late responses to an earlier query don’t change the results', async () => {
  const upTo = (id: number) => ({ logicalOperator: 'AND' as const, parts: [], expr: `OBJECTID <= ${id}` })
  // The description arrives at once, but the count only after the responses to all later requests.
  const url = `${services}/switch/late:0,1500/server/rest/services/Heritage/FeatureServer/0`
  const widget = await open(
    createQuery('', { name: 'Slow', url, filter: upTo(5) }),
    createQuery('Heritage/FeatureServer/0', { name: 'Quick', filter: upTo(3) }),
  )
  const waitForResponses = trackRequests()
  await pressButton('Slow')
  await pressButton(nls.apply)
  await pressButton(nls.back)
  await pressButton(nls.back)
  await pressButton('Quick')
  await pressButton(nls.apply)
  await expect.poll(count).toBe('Results: 3')
  await waitForResponses()
  expect([count(), items().length, widget.tempResultLayer!.graphics.length]).toEqual(['Results: 3', 3, 3])
})

test('a result is shown as configured, and only safe URLs become links', () => {
  const fields: FieldJSON[] = [
    {
      name: 'CODE',
      type: 'corvaneFieldTypeString',
      domain: { codedValues: [{ code: 'a', name: 'Ash' }] } as never,
    },
    { name: 'PAGE', type: 'corvaneFieldTypeString' },
    { name: 'TRICK', type: 'corvaneFieldTypeString' },
    { name: 'GONE', type: 'corvaneFieldTypeString' },
    { name: 'SHORT', type: 'corvaneFieldTypeString' },
    { name: 'FILE', type: 'corvaneFieldTypeString' },
  ]
  const attributes = {
    CODE: 'a',
    PAGE: 'https://example.org/',
    TRICK: 'javascript:alert(1)',
    GONE: null,
    SHORT: 'www.example.org/a',
    FILE: 'plan.pdf',
    'GIS.Größe': 5,
    ID: 7,
  }
  const shown: PopupField[] = fields.map(({ name }) => ({
    name,
    alias: '',
    specialType: name === 'CODE' ? 'none' : 'link',
  }))
  const query = createQuery('', {
    popup: { title: '${CODE} ${NOTHING} ${GIS.Größe}', fields: shown },
    objectIdField: 'ID',
  })
  const records = { 7: { features: [new Graphic({ attributes: { CODE: 'b' } })] } }
  const layer = {
    fields,
    relationships: [{ id: 3, name: 'Fruits', relatedTableId: 1, fields: fields.slice(0, 1) }],
  }
  const results = { relatedResults: [records as never], relatedTableIds: [3] }
  const { related, ...result } = describeResult(new Graphic({ attributes }), query, layer, results, nls)
  expect(related.map(({ heading, readRecords }) => [heading, readRecords()])).toEqual([
    [`${nls.attributesFromRelationship}: Fruits`, [[{ label: 'CODE', text: 'b' }]]],
  ])
  expect(result).toEqual({
    title: 'Ash  5',
    rows: [
      { label: 'CODE', text: 'Ash' },
      { label: 'PAGE', text: 'https://example.org/', url: 'https://example.org/', isImage: false },
      { label: 'TRICK', text: 'javascript:alert(1)' },
      { label: 'GONE', text: '' },
      { label: 'SHORT', text: 'www.example.org/a', url: 'http://www.example.org/a', isImage: false },
      { label: 'FILE', text: 'plan.pdf', url: 'plan.pdf', isImage: false },
    ],
  })
})

test('a notice appears if there are no queries', async () => {
  await open()
  await expect.element(page.getByText(nls.noQuery)).toBeVisible()
  await expect.element(page.getByText(nls.invalidConfig)).not.toBeVisible()
})

test('upgrading an old configuration keeps only the fields that were shown', () => {
  const fields = [
    { name: 'A', alias: 'a', specialType: 'none', showInInfoWindow: true, type: 'x' },
    { name: 'B', alias: 'b', specialType: 'link', showInInfoWindow: false },
  ]
  const config = { queries: [{ popup: { title: '', fields } }] } as unknown as QueryConfig
  const upgrade = (from: string) => new VersionManager().upgrade(structuredClone(config), from, '2.0')
  expect(upgrade('1.2').queries).toEqual([
    { popup: { title: '', fields: [{ name: 'A', alias: 'a', specialType: 'none' }] }, orderByFields: [] },
  ])
  expect(upgrade('unknown')).toEqual(config)
})

test('the map doesn’t move to results that arrive after the widget was closed', async () => {
  const url = `${services}/switch/late:0,701/server/rest/services/Heritage/FeatureServer/0`
  const widget = await open(createQuery('', { name: 'Slow', url }))
  await pressButton('Slow')
  await pressButton(nls.apply)
  widget.setState('closed')
  widget.onClose()
  const { extent } = widget.map
  await expect.poll(() => widget.tempResultLayer!.graphics.length).toBeGreaterThan(0)
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(widget.map.extent.toJson()).toEqual(extent.toJson())
})

test.each<[string, Partial<StoredQuery>]>([
  ['its layer', {}],
  ['a handwritten condition', { filter: { expr: 'OBJECTID <= 3' } }],
  ['a title', { popup: { title: '${NAME}' } }],
  ['fields', { popup: { fields: [{ name: 'KIND' }] } }],
])(
  'a query that specifies no more than %s runs with the defaults that its settings page shows',
  async (_, query) => {
    const url = `${services}/server/rest/services/Heritage/FeatureServer/0`
    const widget = await open({ name: 'Short', url, ...query })
    await pressButton('Short')
    await pressButton(nls.apply)
    await expect.poll(() => items().length).toBeGreaterThan(2)
    expect(titles()[0]).toMatch(/\w/)
    const [first] = widget.tempResultLayer!.graphics
    expect(widget.tempResultLayer!._getSymbol(first!)).toBeTruthy()

    const setting = await openSetting<Setting>('Query', {
      config: { queries: [{ name: 'Short', url, ...query }] },
    })
    await expect.poll(() => setting.currentSQS?.queryName.value).toBe('Short')
    const [saved] = (setting.getConfig() as QueryConfig).queries
    expect(saved!.filter!.expr).toBe(query.filter?.expr ?? '1=1')
    expect(saved!.popup!.title).toBe('${NAME}')
  },
)
