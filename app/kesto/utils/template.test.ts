import { expect, test } from 'vitest'
import type { AppConfig } from '../AppConfig'
import {
  accessConfigValueByPath,
  accessValueByPath,
  mergeObjectsDeep,
  mergeTemplateAppConfigToAppConfig,
  mergeTemplateValuesToWidgetConfig,
} from './template'

test.each([
  [
    [1, 2],
    [2, 3],
    [1, 2, 3],
  ],
  [undefined, [{ a: 1 }], [{ a: 1 }]],
  [[{ a: 1, b: 1 }], [{ b: 2 }, { c: 3 }], [{ a: 1, b: 2 }, { c: 3 }]],
  [
    { a: { x: 1 }, b: 1 },
    { a: { y: 2 }, b: null },
    { a: { x: 1, y: 2 }, b: null },
  ],
])('merging %o and %o gives %o', (a, b, merged) => {
  const before = structuredClone(a)
  expect(mergeObjectsDeep(a, b)).toEqual(merged)
  expect(a).toEqual(before)
})

test('a path can read, write, and delete a member', () => {
  const config = { links: [{ label: 'a' }, { label: 'b' }], title: 'T' }
  expect(accessValueByPath(config, 'app_links[1]_label')).toBe('b')
  expect(accessValueByPath(config, 'app_nothing_label')).toBeUndefined()
  accessValueByPath(config, 'app_links[1]_label', 'c')
  accessValueByPath(config, 'app_title--', false)
  accessValueByPath(config, 'app_links[0]--', true)
  expect(config).toEqual({ links: [{ label: 'c' }], title: 'T' })
  accessValueByPath(config, 'app_title--', true)
  expect(config).toEqual({ links: [{ label: 'c' }] })
  accessValueByPath(config, 'app___proto___polluted', 'x')
  expect(({} as Record<string, unknown>)['polluted']).toBeUndefined()
})

const makeConfig = () =>
  ({
    title: 'Old',
    map: { itemId: 'm', mapOptions: { extent: {} } },
    widgetOnScreen: {
      widgets: [{ id: 'a_1', config: { size: 1, list: ['x'] } }],
      groups: [{ id: 'g', widgets: [{ id: 'b', label: 'B' }] }],
    },
    widgetPool: {},
  }) as unknown as AppConfig

test('an element is found by its ID, anywhere in the configuration', () => {
  const config = makeConfig()
  expect(accessConfigValueByPath(config, 'app/widgetOnScreen/widgets[a_1]/config/size')).toBe(1)
  expect(accessConfigValueByPath(config, 'app_widgetOnScreen_groups[g]_widgets[b]_label')).toBe('B')
  accessConfigValueByPath(config, 'app_widgetPool_widgets[none]_label', 'X')
  expect(config).toEqual(makeConfig())
})

test("a template's values are merged into the configuration", () => {
  const config = makeConfig()
  const values = { app_title: 'New', 'app_widgetOnScreen_widgets[a_1]_config': { list: ['y'] }, webmap: 'n' }
  mergeTemplateAppConfigToAppConfig(config, { values }, { title: 'Map' })
  expect(config.title).toBe('New')
  expect(config.map.itemId).toBe('n')
  expect(config.widgetOnScreen.widgets![0]!.config).toEqual({ size: 1, list: ['x', 'y'] })

  const untitled: AppConfig = { ...makeConfig(), title: undefined }
  const item = { title: '<Draft> Parks', snippet: 'All &lt;b&gt;' }
  mergeTemplateAppConfigToAppConfig(untitled, { values: { webmap: 'n' } }, item)
  expect(untitled).toMatchObject({ title: '&lt;Draft&gt; Parks', subtitle: 'All &amp;lt;b&amp;gt;' })
})

test("a template's values are merged into widget settings that are stored in a file", () => {
  const stored = { about: { title: 'Old', text: 'Kept' }, colours: ['red'] }
  const values = { 'widgets[a]/config/about/title': 'New', 'widgets[b]/config/about/title': 'Other' }
  const merged = mergeTemplateValuesToWidgetConfig('a', stored, { values })
  expect(merged).toEqual({ about: { title: 'New', text: 'Kept' }, colours: ['red'] })
  expect(stored.about.title).toBe('Old')
  expect(mergeTemplateValuesToWidgetConfig('c', stored, { values })).toBe(stored)
})
