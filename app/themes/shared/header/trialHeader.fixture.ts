import type { ConfigElement, GroupElement, LiveAppConfig } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import type { WidgetOptions } from 'kesto/BaseWidget'
import freshPage, { makeMapElement } from 'kesto/testPage'
import { inTrialPanel, trialWidget } from 'kesto/trialWidgets.fixture'
import WidgetManager from 'kesto/WidgetManager'
import type { Texts } from 'toolkit/i18n'

/**
 * Widgets with the IDs "w0", "w1" ... and the labels "Widget 0", "Widget 1" ... `duration` is that of their panels'
 * animation, in milliseconds.
 */
export function poolOf(count: number, more: Partial<ConfigElement>[] = [], duration = 0): ConfigElement[] {
  return Array.from({ length: count }, (_, i) =>
    inTrialPanel(trialWidget(`w${i}`, { index: i, label: `Widget ${i}`, ...(more[i] as object) }), duration),
  )
}

/** A group whose widgets have their names as IDs. */
export function groupOf(label: string, index: number, names: string[]): GroupElement {
  return {
    label,
    index,
    visible: true,
    openAtStart: false,
    ...inTrialPanel({ id: label, widgets: [] }),
    widgets: names.map((name) => inTrialPanel(trialWidget(name, { label: name, gid: label }))),
  }
}

interface Surroundings {
  /** Groups whose widgets are offered in menus. */
  groups?: GroupElement[]
  width?: number
  height?: number
  /** Other parts of the application's configuration. */
  more?: object
}

/** Opens a header, or another controller, above the map's element on a page of the given width. */
export function openHeader<T extends BaseWidget>(
  Header: new (options: WidgetOptions) => T,
  nls: Texts,
  widgets: ConfigElement[],
  { groups = [], width = 1200, height = 40, more = {} }: Surroundings,
): T {
  const widgetManager = WidgetManager.getInstance()
  freshPage({ width, height: 700 }).append(makeMapElement(height))
  const { panel } = inTrialPanel(trialWidget('any'))
  const appConfig = { ...more, widgetPool: { widgets, groups, panel } } as unknown as LiveAppConfig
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
