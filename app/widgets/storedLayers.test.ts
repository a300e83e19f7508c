import openWebMap from 'kesto/openWebMap.fixture'
import type SettingForm from 'kesto/SettingForm'
import { expect, inject, onTestFinished, test } from 'vitest'
import nls from './AttributeTable/nls/strings.json'
import TablePages from './AttributeTable/TablePages'
import type BatchAttributeEditor from './BatchAttributeEditor/Widget'
import type Report from './DaradaRevuduv/Widget'
import type Edit from './Edit/Widget'
import openWidget, { openSetting } from './openWidget.fixture'

const serviceUrl = `${inject('services')}/server/rest/services/PublicSpace/FeatureServer`
const layerType = 'OrluneFeatureLayer'
const createLayer = (id: string, title: string, number: number, definitionExpression = '') => {
  return { id, title, url: `${serviceUrl}/${number}`, layerType, layerDefinition: { definitionExpression } }
}
const lawns = createLayer('lawns', 'Lawns', 4, "KIND = 'lawn'")
const beds = createLayer('beds', 'Flower beds', 4, "KIND = 'flowers'")

const namesake = createLayer('next', 'Flower beds', 1)
const renamed = { ...beds, title: 'Borders', layerDefinition: {} }
const moved = { ...beds, url: beds.url.replace('/server/', '/switch/late:0/server/') }

/** Maps, and the ID of the flower beds on each, unless they are missing. */
const maps: [description: string, layers: object[], id?: string][] = [
  ['that hasn’t changed', [lawns, beds], 'beds'],
  ['that has renamed it, and has another layer with the old title', [lawns, namesake, renamed], 'beds'],
  ['that contains it twice', [{ ...beds, id: 'copy' }, lawns, beds], 'beds'],
  ['where the layer’s service has moved', [lawns, namesake, moved], 'beds'],
  ['without the layer', [lawns]],
  ['to which the layer was added again', [lawns, { ...beds, id: 'again' }], 'again'],
  ['with another layer of the same title', [lawns, namesake]],
  ['with other layers under the same IDs', [createLayer('beds', 'Signs', 0)]],
]

type Stored = Record<string, never[]>
interface Tool {
  /** The tool's settings for the flower beds. */
  config: Record<string, unknown>
  /**
   * Returns the IDs of the layers that users get. Omitted for tools that query the layer by URL on any map.
   */
  getOfferedIds?(
    map: Awaited<ReturnType<typeof openWebMap>>,
    config: Record<string, unknown>,
  ): Promise<string[]>
  /** Whether users also get layers without settings. A missing layer isn't reported if one of these has its title. */
  addsNewLayers?: boolean
  /** The layer IDs that the settings are saved with. */
  getStoredIds(config: Stored): string[]
  /** Whether settings for missing layers are dropped when saving. */
  dropsMissing?: boolean
}

const { id, title, url } = beds
const marked = { name: 'CARE', alias: 'Marked', show: true }
const names = { id, title, url }
const tools: Record<string, Tool> = {
  Summary: {
    config: { summaryLayer: { id, name: title, url: id, layerUrl: url, filterField: '', fields: [] } },
    getStoredIds: ({ summaryLayer }) => [(summaryLayer as unknown as typeof names).id],
  },
  InfoSummary: {
    config: { layerInfos: [{ id, layer: title, label: 'Marked', url, symbolData: {} }] },
    getStoredIds: ({ layerInfos }) => layerInfos!.map(({ id }) => id),
  },
  IncidentAnalysis: {
    config: { tabs: [{ type: 'closest', layers: title, layerNames: [names] }] },
    getStoredIds: ({ tabs }) =>
      (tabs as { layerNames: (typeof names)[] }[]).map(({ layerNames }) => layerNames[0]!.id),
  },
  SituationAwareness: {
    config: {
      tabs: [],
      saveEnabled: true,
      ...{ editLayer: id, editLayerNames: names, editTemplate: { name: 'Marked' } },
    },
    getStoredIds: ({ editLayer }) => [editLayer as unknown as string],
  },
  BatchAttributeEditor: {
    config: {
      selectByShape: true,
      updateLayers: [{ id, name: title, url }],
      commonFields: [{ name: 'CARE', alias: 'Care' }],
    },
    async getOfferedIds(map, config) {
      const widget = await openWidget<BatchAttributeEditor>('BatchAttributeEditor', { map, config })
      return widget.updateLayers.map(({ layer }) => layer.id)
    },
    getStoredIds: ({ updateLayers }) => updateLayers!.map(({ id }) => id),
  },
  AttributeTable: {
    config: {
      layerInfos: [
        { id, name: title, show: true, layer: { url, fields: [marked] } },
        { id: 'lawns', name: 'Lawns', show: false, layer: { url } },
      ],
    },
    async getOfferedIds(map, config) {
      const pages = new TablePages({ map, nls, config })
      onTestFinished(() => pages.destroy())
      document.getElementById(kestoConfig.layoutId)!.append(pages.domNode)
      await pages.open()
      const tabs = [...pages.domNode.querySelectorAll('[role=tab]')].map(({ textContent }) => textContent)
      const isNew = (index: number) =>
        tabs[index] === 'Signs' || pages.layerTabPages[index]!.paneId === 'next'
      return pages.layerTabPages.flatMap(({ paneId }, index) => (isNew(index) ? [] : paneId))
    },
    addsNewLayers: true,
    getStoredIds: ({ layerInfos }) =>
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
    async getOfferedIds(map, config) {
      const { selectFeatureDialog: dialog } = await openWidget<Report>('DaradaRevuduv', { map, config })
      const { options } = dialog.selectLayer
      dialog.selectLayer.selectedIndex = [...options].findIndex(({ text }) => text === 'Marked')
      return dialog['mapLayers'].map(({ id }) => id)
    },
    addsNewLayers: true,
    getStoredIds: ({ layers }) =>
      (layers as { id: string; alias: string }[]).flatMap(({ id, alias }) => (alias === 'Marked' ? id : [])),
  },
  DarUzuzur: {
    config: {
      enrichLayers: [
        { id, label: title, url, fields: [{ fieldName: 'CARE', label: 'Marked' }] },
        { id: 'lawns', label: 'Lawns', url, fields: [{ fieldName: 'CARE', label: 'Care' }] },
      ],
    },
    getStoredIds: ({ enrichLayers }) =>
      (enrichLayers as { id: string; fields: { label: string }[] }[]).flatMap(({ id, fields }) =>
        fields[0]!.label === 'Marked' ? id : [],
      ),
    dropsMissing: true,
  },
  Edit: {
    config: { editor: { layerInfos: [{ featureLayer: { id, title, url }, disableGeometryUpdate: true }] } },
    async getOfferedIds(map, config) {
      const widget = await openWidget<Edit>('Edit', { map, config })
      await widget._createOverDef
      return widget.editor!.settings.layerInfos!.map(({ featureLayer }) => featureLayer.id)
    },
    getStoredIds: ({ editor }) =>
      (editor as unknown as { layerInfos: { featureLayer: { id: string } }[] }).layerInfos.map(
        ({ featureLayer }) => featureLayer.id,
      ),
  },
}

type Case = [name: string, description: string, layers: object[], expectedId?: string]
const cases = Object.keys(tools).flatMap((name) => maps.map((map): Case => [name, ...map]))

test.each(cases)(
  '%s keeps its settings for the same layer on a map %s',
  async (name, _description, layers, expectedId) => {
    const { config, getOfferedIds, addsNewLayers, getStoredIds, dropsMissing } = tools[name]!
    const webMap = { baseMap: { baseMapLayers: [] }, operationalLayers: layers }
    const notice = 'Not on this map: Flower beds'
    if (getOfferedIds) {
      const map = await openWebMap(webMap)
      expect(await getOfferedIds(map, structuredClone(config))).toEqual(expectedId ? [expectedId] : [])
      const isReplaced = addsNewLayers && layers.includes(namesake)
      expect(document.body.textContent!.includes(notice)).toBe(!expectedId && !isReplaced)
    }
    const map = await openWebMap(webMap)
    // Some pages only offer layers of maps that are stored in a portal.
    map.itemId = 'town'
    const page = await openSetting<SettingForm<Record<string, unknown>>>(name, {
      map,
      config: structuredClone(config),
    })
    await expect.poll(() => page['isFilled']).toBe(true)
    expect(page.domNode.textContent!.includes(notice)).toBe(!expectedId)
    const saved = page.getConfig()
    expect(saved ? getStoredIds(saved as Stored) : []).toEqual(
      expectedId ? [expectedId] : dropsMissing ? [] : ['beds'],
    )
  },
)
