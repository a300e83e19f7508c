import type { AppConfig, LiveAppConfig, Position, WidgetElement } from 'kesto/AppConfig'
import shared from 'kesto/shared/utils'
import { expect, test } from 'vitest'
import furnish, { type Layout, putOnMap } from './furnish'

const layouts = import.meta.glob<Layout>(
  '../themes/{Billboard,Box,Dart,Demo,Foldable,Launchpad,Plateau,Tab,ZavazidOdu}Theme/layouts/*/config.json',
  {
    eager: true,
    import: 'default',
  },
)

/** What stands on the map for good, in pixels. */
const sizes: Record<string, [width: number, height: number]> = {
  'widgets/ZoomSlider/Widget': [30, 61],
  'widgets/HomeButton/Widget': [30, 30],
  'widgets/MyLocation/Widget': [30, 30],
  'widgets/Scalebar/Widget': [110, 25],
}
const searchBox = 'widgets/Search/Widget'

function boxOf({ uri = '', position = {} }: WidgetElement, [width, height]: [number, number]) {
  const place = position as Partial<Record<keyof Position, number>>
  const isWide = uri === searchBox
  const [w, h] = isWide ? [Number(place.width) || width - 120, 35] : (sizes[uri] ?? [40, 40])
  const left = place.left ?? width - place.right! - w
  const top = place.top ?? height - place.bottom! - h
  return { uri, left, top, right: left + w, bottom: top + h }
}

test.each(Object.entries(layouts))('tools that are put on the map stand side by side: %s', (_, layout) => {
  const config = structuredClone(layout) as Parameters<typeof putOnMap>[0]
  const tools = Array.from({ length: 14 }, (_, i) => `widgets/Tool${i}/Widget`)
  tools.push('widgets/OverviewMap/Widget')
  for (const uri of [searchBox, ...tools]) putOnMap(config, { uri } as WidgetElement)
  const widgets = config.widgetOnScreen.widgets!
  const onPhone = (config as Layout).mobileLayout!.widgetOnScreen!.widgets
  const small = widgets.map((widget, i) => ({ ...widget, position: onPhone[i]!.position }))
  for (const [all, size] of [
    [widgets, [1366, 900]],
    [small, [390, 900]],
  ] as [WidgetElement[], [number, number]][]) {
    const boxes = all.map((widget) => boxOf(widget, size))
    const added = boxes.filter(({ uri }) => uri === searchBox || tools.includes(uri))
    const others = boxes.filter(({ uri }) => uri in sizes)
    const covered = added.flatMap((one, i) =>
      [...added.slice(i + 1), ...others]
        .filter(
          (other) =>
            one.left < other.right &&
            other.left < one.right &&
            one.top < other.bottom &&
            other.top < one.bottom,
        )
        .map((other) => `${one.uri} and ${other.uri}, ${size[0]}`),
    )
    expect(covered).toEqual([])
    const isOutside = ({ left, top, right, bottom }: (typeof boxes)[0]) =>
      left < 0 || top < 0 || right > size[0] || bottom > size[1]
    expect(added.filter(isOutside)).toEqual([])
  }
})

test('what is hidden in a menu stays so under every theme, and isn’t lost', () => {
  const hidden = { visible: false, isPreconfiguredInTheme: true }
  const home = { id: 'home', uri: 'widgets/HomeButton/Widget', inPanel: false, ...hidden }
  const own = { id: 'own', uri: 'widgets/Own/Widget', config: { mine: true }, ...hidden }
  const tool = { id: 'tool', uri: 'widgets/Tool/Widget' }
  const config = {
    widgetOnScreen: {},
    widgetPool: { widgets: [home, own], groups: [{ id: 'group', visible: false, widgets: [tool] }] },
  } as unknown as AppConfig
  const live = {
    ...config,
    getCleanConfig: () => structuredClone(config),
    getConfigElementById: (id: string) => shared.getConfigElementById(config, id),
  } as LiveAppConfig
  for (const [path, layout] of Object.entries(layouts)) {
    const { widgetOnScreen, widgetPool } = furnish(layout, live)
    const all = [...widgetOnScreen.widgets!, ...widgetPool!.widgets!]
    const found = (uri: string) => all.filter((widget) => widget.uri === uri)
    expect(found(home.uri), path).toEqual([expect.objectContaining({ visible: false })])
    expect(found(own.uri), path).toEqual([expect.objectContaining({ visible: false, config: own.config })])
    // The application itself takes over the group.
    expect(found(tool.uri), path).toEqual([])
  }
})

test('a theme that shows no search by itself doesn’t take it from the next one', () => {
  const under = (theme: string, config: AppConfig) => {
    const live = {
      ...config,
      getCleanConfig: () => structuredClone(config),
      getConfigElementById: () => ({ inPanel: false }),
    } as unknown as LiveAppConfig
    return furnish(layouts[`../themes/${theme}Theme/layouts/default/config.json`]!, live) as AppConfig
  }
  const searchIn = ({ widgetOnScreen, widgetPool }: AppConfig) =>
    [...widgetOnScreen.widgets!, ...widgetPool.widgets!].filter(({ uri }) => uri === searchBox)
  const tried = under('Launchpad', { widgetOnScreen: {}, widgetPool: {} } as AppConfig)
  expect(searchIn(tried)).toEqual([expect.objectContaining({ visible: false })])
  const [search] = searchIn(under('Dart', tried))
  expect(search!.visible).not.toBe(false)
})
