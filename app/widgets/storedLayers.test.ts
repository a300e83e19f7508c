import openWebMap from 'kesto/openWebMap.fixture'
import type SettingForm from 'kesto/SettingForm'
import { expect, inject, onTestFinished, test } from 'vitest'
import nls from './AttributeTable/nls/strings.json'
import TablePages from './AttributeTable/TablePages'
import type BatchAttributeEditor from './BatchAttributeEditor/Widget'
import type Report from './DaradaRevuduv/Widget'
import type Edit from './Edit/Widget'
import openWidget, { openSetting } from './openWidget.fixture'

const space = `${inject('services')}/server/rest/services/PublicSpace/FeatureServer`
const layerType = 'OrluneFeatureLayer'
const shown = (id: string, title: string, number: number, definitionExpression = '') => {
  return { id, title, url: `${space}/${number}`, layerType, layerDefinition: { definitionExpression } }
}
const lawns = shown('lawns', 'Lawns', 4, "KIND = 'lawn'")
const beds = shown('beds', 'Flower beds', 4, "KIND = 'flowers'")

const next = shown('next', 'Flower beds', 1)
const borders = { ...beds, title: 'Borders', layerDefinition: {} }
const moved = { ...beds, url: beds.url.replace('/server/', '/switch/late:0/server/') }

/** Maps, and the ID of the flower beds on each, unless they are missing. */
const maps: [what: string, layers: object[], id?: string][] = [
  ['that hasn’t changed', [lawns, beds], 'beds'],
  ['that has renamed it, and has another layer with the old title', [lawns, next, borders], 'beds'],
  ['that contains it twice', [{ ...beds, id: 'copy' }, lawns, beds], 'beds'],
  ['whose service has moved', [lawns, next, moved], 'beds'],
  ['without the layer', [lawns]],
  ['to which the layer was added again', [lawns, { ...beds, id: 'again' }], 'again'],
  ['with another layer of the same title', [lawns, next]],
  ['with other layers under the same IDs', [shown('beds', 'Signs', 0)]],
]

type Stored = Record<string, never[]>
interface Tool {
  /** The tool's settings for the flower beds. */
  config: Record<string, unknown>
  /**
   * Returns the IDs of the layers that users get. Tools without this query the layer by URL, whatever the map shows.
   */
  offered?(map: Awaited<ReturnType<typeof openWebMap>>, config: Record<string, unknown>): Promise<string[]>
  /** Whether users also get layers without settings. A missing layer isn't reported if one of these has its title. */
  offersNew?: boolean
  /** The layer IDs that the settings are saved with. */
  stored(config: Stored): string[]
  /** Whether settings for missing layers are dropped when saving. */
  forgets?: boolean
}

const { id, title, url } = beds
const marked = { name: 'CARE', alias: 'Marked', show: true }
const names = { id, title, url }
const tools: Record<string, Tool> = {
  Summary: {
    config: { summaryLayer: { id, name: title, url: id, layerUrl: url, filterField: '', fields: [] } },
    stored: ({ summaryLayer }) => [(summaryLayer as unknown as typeof names).id],
  },
  InfoSummary: {
    config: { layerInfos: [{ id, layer: title, label: 'Marked', url, symbolData: {} }] },
    stored: ({ layerInfos }) => layerInfos!.map(({ id }) => id),
  },
  IncidentAnalysis: {
    config: { tabs: [{ type: 'closest', layers: title, layerNames: [names] }] },
    stored: ({ tabs }) =>
      (tabs as { layerNames: (typeof names)[] }[]).map(({ layerNames }) => layerNames[0]!.id),
  },
  SituationAwareness: {
    config: {
      tabs: [],
      saveEnabled: true,
      ...{ editLayer: id, editLayerNames: names, editTemplate: { name: 'Marked' } },
    },
    stored: ({ editLayer }) => [editLayer as unknown as string],
  },
  BatchAttributeEditor: {
    config: {
      selectByShape: true,
      updateLayers: [{ id, name: title, url }],
      commonFields: [{ name: 'CARE', alias: 'Care' }],
    },
    async offered(map, config) {
      const widget = await openWidget<BatchAttributeEditor>('BatchAttributeEditor', { map, config })
      return widget.updateLayers.map(({ layer }) => layer.id)
    },
    stored: ({ updateLayers }) => updateLayers!.map(({ id }) => id),
  },
  AttributeTable: {
    config: {
      layerInfos: [
        { id, name: title, show: true, layer: { url, fields: [marked] } },
        { id: 'lawns', name: 'Lawns', show: false, layer: { url } },
      ],
    },
    async offered(map, config) {
      const pages = new TablePages({ map, nls, config })
      onTestFinished(() => pages.destroy())
      document.getElementById(kestoConfig.layoutId)!.append(pages.domNode)
      await pages.open()
      const tabs = [...pages.domNode.querySelectorAll('[role=tab]')].map(({ textContent }) => textContent)
      const isNew = (index: number) =>
        tabs[index] === 'Signs' || pages.layerTabPages[index]!.paneId === 'next'
      return pages.layerTabPages.flatMap(({ paneId }, index) => (isNew(index) ? [] : paneId))
    },
    offersNew: true,
    stored: ({ layerInfos }) =>
      (layerInfos as { id: string; layer: { fields?: object[] } }[])
        .filter(({ layer }) => layer.fields?.some((field) => 'alias' in field && field.alias === 'Marked'))
        .map(({ id }) => id),
  },
  DaradaRevuduv: {
    config: {
      vqsUrl: `${inject('services')}/server/rest/services/DataReview/MapServer/exts/Vettra`,
      sessionID: 1,
      layers: [
        { id, label: title, alias: 'Marked', show: true, layerType, url },
        { id: 'lawns', label: 'Lawns', alias: 'Lawns', show: false, layerType, url },
      ],
    },
    async offered(map, config) {
      const { selectFeatureDialog: dialog } = await openWidget<Report>('DaradaRevuduv', { map, config })
      const { options } = dialog.selectLayer
      dialog.selectLayer.selectedIndex = [...options].findIndex(({ text }) => text === 'Marked')
      return dialog['drawn'].map(({ id }) => id)
    },
    offersNew: true,
    stored: ({ layers }) =>
      (layers as { id: string; alias: string }[]).flatMap(({ id, alias }) => (alias === 'Marked' ? id : [])),
  },
  DarUzuzur: {
    config: {
      enrichLayers: [
        { id, label: title, url, fields: [{ fieldName: 'CARE', label: 'Marked' }] },
        { id: 'lawns', label: 'Lawns', url, fields: [{ fieldName: 'CARE', label: 'Care' }] },
      ],
    },
    stored: ({ enrichLayers }) =>
      (enrichLayers as { id: string; fields: { label: string }[] }[]).flatMap(({ id, fields }) =>
        fields[0]!.label === 'Marked' ? id : [],
      ),
    forgets: true,
  },
  Edit: {
    config: { editor: { layerInfos: [{ featureLayer: { id, title, url }, disableGeometryUpdate: true }] } },
    async offered(map, config) {
      const widget = await openWidget<Edit>('Edit', { map, config })
      await widget._createOverDef
      return widget.editor!.settings.layerInfos!.map(({ featureLayer }) => featureLayer.id)
    },
    stored: ({ editor }) =>
      (editor as unknown as { layerInfos: { featureLayer: { id: string } }[] }).layerInfos.map(
        ({ featureLayer }) => featureLayer.id,
      ),
  },
}

type Case = [tool: string, what: string, layers: object[], own?: string]
const cases = Object.keys(tools).flatMap((name) => maps.map((map): Case => [name, ...map]))

test.each(cases)('%s keeps its settings for the same layer on a map %s', async (name, _what, layers, own) => {
  const { config, offered, offersNew, stored, forgets } = tools[name]!
  const webMap = { baseMap: { baseMapLayers: [] }, operationalLayers: layers }
  const word = 'Not on this map: Flower beds'
  if (offered) {
    const map = await openWebMap(webMap)
    expect(await offered(map, structuredClone(config))).toEqual(own ? [own] : [])
    const isReplaced = offersNew && layers.includes(next)
    expect(document.body.textContent!.includes(word)).toBe(!own && !isReplaced)
  }
  const map = await openWebMap(webMap)
  // Some pages only offer layers of maps that are stored in a portal.
  map.itemId = 'town'
  const page = await openSetting<SettingForm<Record<string, unknown>>>(name, {
    map,
    config: structuredClone(config),
  })
  await expect.poll(() => page['isFilled']).toBe(true)
  expect(page.domNode.textContent!.includes(word)).toBe(!own)
  const saved = page.getConfig()
  expect(saved ? stored(saved as Stored) : []).toEqual(own ? [own] : forgets ? [] : ['beds'])
})
