import type { WidgetElement } from 'kesto/AppConfig'
import { processWidgetSetting } from 'kesto/utils/manifest'
import { loadWidgetManifest, tryLoadWidgetConfig } from 'kesto/widgetResources'
import { expect, test } from 'vitest'

const field = { name: 'NAME', alias: 'Name', specialType: 'none' }
const tool = { name: 'CreateBuffers', showHelp: false, allowToExport: true, icon: 'mine.png' }
const chart = { mode: 'count', column: { colors: ['#ff0000'] } }

/** Settings as authors write them by hand, or copy them from the guides. */
test.each<[widget: string, config: Record<string, unknown>]>([
  ['Query', { queries: [{ orderByFields: ['NAME ASC'], popup: { title: '', fields: [field] } }] }],
  ['AttributeTable', { layerInfos: [], initiallyExpand: true, filterByMapExtent: false }],
  ['Splash', { splash: { showOption: false, backgroundColor: '#ff0000', confirmEverytime: true } }],
  ['Search', { sources: [], allPlaceholder: 'Find', showInfoWindowOnSelect: false }],
  ['Chart', { charts: [chart] }],
  ['Draw', { distanceUnits: [], areaUnits: [], isOperationalLayer: true }],
  ['Analysis', { analysisTools: [tool] }],
])('%s uses settings without a version as they are', async (name, config) => {
  const element: WidgetElement = { id: 'a', uri: `widgets/${name}/Widget`, config: structuredClone(config) }
  processWidgetSetting(element)
  await loadWidgetManifest(element)
  expect(element.hasVersionManager).toBe(true)
  expect(await tryLoadWidgetConfig(element)).toEqual(config)
})
