import { expect, test } from 'vitest'
import type { AppConfig, WidgetElement } from '../AppConfig'
import { cleanConfig } from '../cleanConfig'
import { addManifest2WidgetJson } from './manifest'

test.each([
  ['shows a widget without its panel', false, true, false],
  ['shows a widget as its manifest specifies', undefined, true, true],
  ['cannot add a panel to a widget that has none', true, false, false],
])('an application %s, and stores only what was set', (_, configured, manifestValue, expected) => {
  const element = {
    id: 'a',
    uri: 'widgets/A/Widget',
    ...(configured === false && { inPanel: configured }),
  } as WidgetElement
  const manifest = { name: 'A', properties: { inPanel: manifestValue } }
  for (const _read of ['all manifests', 'its own']) addManifest2WidgetJson(element, { ...manifest } as never)
  expect(element.inPanel).toBe(expected)
  const config = { theme: { name: 'x' }, widgetOnScreen: { widgets: [element] }, widgetPool: {} }
  const [clean] = cleanConfig(config as unknown as AppConfig).widgetOnScreen.widgets!
  expect(clean!.inPanel).toBe(configured === false ? false : undefined)
})
