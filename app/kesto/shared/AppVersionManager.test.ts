import { expect, test } from 'vitest'
import type { AppConfig, WidgetElement } from '../AppConfig'
import AppVersionManager from './AppVersionManager'
import BaseVersionManager from './BaseVersionManager'

const widget = (name: string, overrides: Partial<WidgetElement> = {}) =>
  ({ id: name, uri: `widgets/${name}/Widget`, ...overrides }) as WidgetElement
const slot = (left: number) => ({ position: { left, top: 45 } }) as WidgetElement
const config = (widgets: WidgetElement[], overrides: Partial<AppConfig> = {}): AppConfig => ({
  map: {},
  widgetOnScreen: { widgets },
  widgetPool: {},
  ...overrides,
})
const upgrade = (from: string | undefined, to: string, original: AppConfig) =>
  new AppVersionManager().upgrade(original, from, to)
const urisOf = (result: AppConfig) =>
  result.widgetOnScreen.widgets!.map((element) => element.uri?.split('/')[1] ?? '-')

test('the first versions rename panels and add missing widgets', () => {
  const result = upgrade(
    undefined,
    '1.2',
    config([widget('Splash')], {
      widgetOnScreen: { panel: { uri: 'kesto/BaseWidgetPanel' }, widgets: [widget('Splash')] },
    }),
  )
  expect(result.widgetOnScreen.panel!.uri).toBe('kesto/PreloadWidgetIconPanel')
  expect(urisOf(result)).toEqual(['Splash', 'TimeSlider', 'Swipe'])
})

test('1.3 moves the swipe tool to the first empty slot, and removes it if it is hidden or there is no slot', () => {
  const shown = upgrade('1.2', '1.3', config([widget('Geocoder'), slot(50), widget('Swipe'), slot(100)]))
  expect(urisOf(shown)).toEqual(['Search', 'Swipe', '-', 'ZoomSlider'])
  expect(shown.widgetOnScreen.widgets![1]).toMatchObject({ closeable: true, position: { left: 50 } })
  expect(shown.loadingPage?.backgroundColor).toBe('#508dca')

  const hidden = [widget('Swipe', { visible: false }), widget('TimeSlider', { visible: false }), slot(1)]
  expect(urisOf(upgrade('1.2', '1.3', config(hidden)))).toEqual(['-', 'ZoomSlider'])
  expect(urisOf(upgrade('1.2', '1.3', config([widget('Swipe')])))).toEqual(['ZoomSlider'])
})

test.each([
  ['a position at the top', { position: { top: 45 } }, 'top'],
  ['a position at the bottom', { position: { bottom: 55 } }, 'bottom'],
  ['no position', {}, 'bottom'],
])('the foldable theme gets two slots in the same row as its fifth entry, which has %s', (_, fifth, edge) => {
  const widgets = ['A', 'B', 'C', 'D'].map((name) => widget(name))
  const result = upgrade(
    '1.2',
    '1.3',
    config([...widgets, widget('E', fifth)], { theme: { name: 'FoldableTheme' } }),
  )
  expect(result.widgetOnScreen.widgets!.slice(5, 7).map((entry) => entry.position)).toEqual([
    { left: 205, [edge]: edge === 'top' ? 45 : 55 },
    { left: 255, [edge]: edge === 'top' ? 45 : 55 },
  ])
})

test('1.3 moves `positionRelativeTo` into the positions', () => {
  const result = upgrade(
    '1.2',
    '1.3',
    config([widget('A', { positionRelativeTo: 'browser', panel: { uri: 'p' } })], {
      widgetPool: { panel: { uri: 'p', positionRelativeTo: 'map' } },
    }),
  )
  expect(result.widgetOnScreen.widgets![0]).toMatchObject({
    position: { relativeTo: 'browser' },
    panel: { position: {} },
  })
  expect(result.widgetPool.panel!.position).toEqual({ relativeTo: 'map' })
})

test("later versions reduce the header's padding, and turn on saving the state", () => {
  const header = (paddingRight: number) =>
    ({
      id: 'h',
      uri: 'themes/FoldableTheme/widgets/HeaderController/Widget',
      position: { paddingRight },
    }) as WidgetElement
  const result = upgrade(
    '1.3',
    '2.0',
    config([header(310), header(311)], { theme: { name: 'FoldableTheme' } }),
  )
  expect(result.widgetOnScreen.widgets!.map((element) => element.position!.paddingRight)).toEqual([275, 311])
  expect(result.keepAppState).toBe(true)
})

test('upgrades follow the order of the list, unknown versions count as the newest, and downgrades fail', () => {
  const manager = new BaseVersionManager<{ steps: string[] }>()
  const makeVersion = (version: string) => ({
    version,
    upgrader: (record: { steps: string[] }) => ({ steps: [...record.steps, version] }),
  })
  manager.versions = [makeVersion('1'), makeVersion('2'), { version: '2.1' }, makeVersion('10')]
  expect(manager.upgrade({ steps: [] }, '', '10').steps).toEqual(['1', '2', '10'])
  expect(manager.upgrade({ steps: [] }, '2', 'of next year').steps).toEqual(['10'])
  expect(manager.upgrade({ steps: [] }, '2', '2').steps).toEqual([])
  expect(() => manager.upgrade({ steps: [] }, '10', '2')).toThrow(
    'New version should higher than old version.',
  )
})
