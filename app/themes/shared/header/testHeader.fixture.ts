import type { ConfigElement, GroupElement, LiveAppConfig } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import type { WidgetOptions } from 'kesto/BaseWidget'
import freshPage, { makeMapElement } from 'kesto/testPage'
import { makeTestWidget, withTestPanel } from 'kesto/testWidgets.fixture'
import WidgetManager from 'kesto/WidgetManager'
import type { Texts } from 'toolkit/i18n'

/**
 * Widgets with the IDs "w0", "w1" ... and the labels "Widget 0", "Widget 1" ... Their panels fade in and out for
 * `duration` milliseconds.
 */
export function poolOf(
  count: number,
  overrides: Partial<ConfigElement>[] = [],
  duration = 0,
): ConfigElement[] {
  return Array.from({ length: count }, (_, i) =>
    withTestPanel(
      makeTestWidget(`w${i}`, { index: i, label: `Widget ${i}`, ...(overrides[i] as object) }),
      duration,
    ),
  )
}

/** A group whose widgets have their names as IDs. */
export function groupOf(label: string, index: number, names: string[]): GroupElement {
  return {
    label,
    index,
    visible: true,
    openAtStart: false,
    ...withTestPanel({ id: label, widgets: [] }),
    widgets: names.map((name) => withTestPanel(makeTestWidget(name, { label: name, gid: label }))),
  }
}

interface PageOptions {
  /** Groups whose widgets are offered in menus. */
  groups?: GroupElement[]
  width?: number
  height?: number
  /** Other parts of the application's configuration. */
  extraConfig?: object
}

/** Opens a header, or another controller, above the map's element on a page of the given width. */
export function openHeader<T extends BaseWidget>(
  Header: new (options: WidgetOptions) => T,
  nls: Texts,
  widgets: ConfigElement[],
  { groups = [], width = 1200, height = 40, extraConfig = {} }: PageOptions,
): T {
  const widgetManager = WidgetManager.getInstance()
  freshPage({ width, height: 700 }).append(makeMapElement(height))
  const { panel } = withTestPanel(makeTestWidget('any'))
  const appConfig = { ...extraConfig, widgetPool: { widgets, groups, panel } } as unknown as LiveAppConfig
  widgetManager.appConfig = appConfig
  const groupSetting = groups.map(({ label }) => ({ label, type: 'dropDown' }))
  const header = new Header({
    id: 'header',
    label: 'Tools',
    folderUrl: '/',
    config: { groupSetting },
    nls,
    appConfig,
    widgetManager,
  })
  header.postCreate()
  header.setPosition({ left: 0, top: 0, right: 0, height, relativeTo: 'browser' })
  header.startup()
  return header
}
