import { isHostedService } from 'corvane/layers/textLiteral'
import type {
  AppConfig,
  ConfigElement,
  ElementVisitInfo,
  LiveAppConfig,
  Manifest,
  ManifestFlags,
  MapElement,
  WidgetElement,
} from '../AppConfig'

const widgetProperties: (keyof ManifestFlags)[] = [
  'inPanel',
  'hasLocale',
  'hasStyle',
  'hasConfig',
  'hasUIFile',
  'hasSettingPage',
  'hasSettingUIFile',
  'hasSettingLocale',
  'hasSettingStyle',
  'keepConfigAfterMapSwithched',
  'isController',
  'hasVersionManager',
  'isThemeWidget',
  'supportMultiInstance',
]

/** Flags that are off unless a manifest turns them on. All others are on by default. */
const offByDefault: (keyof ManifestFlags)[] = ['isController', 'isThemeWidget', 'hasVersionManager']

/**
 * Visits every group and widget, first on the screen and then in the pool. In each, groups come first, each followed by
 * its widgets, and then the widgets outside groups.
 */
function visitElement(
  config: AppConfig,
  callback: (element: ConfigElement, info: ElementVisitInfo) => void,
): void {
  const themePath = `themes/${config.theme?.name}/`
  for (const name of ['widgetOnScreen', 'widgetPool'] as const) {
    const section = config[name]
    if (!section) continue
    const isOnScreen = name === 'widgetOnScreen'
    const visitWidget = (widget: WidgetElement, index: number, groupId: string) =>
      callback(widget, {
        index,
        isWidget: true,
        groupId,
        isThemeWidget: !!config.theme && !!widget.uri?.includes(themePath),
        isOnScreen,
      })
    for (const [index, group] of (section.groups ?? []).entries()) {
      callback(group, { index, isWidget: false, groupId: group.id, isThemeWidget: false, isOnScreen })
      for (const [widgetIndex, widget] of (group.widgets ?? []).entries())
        visitWidget(widget, widgetIndex, group.id)
    }
    for (const [index, widget] of (section.widgets ?? []).entries()) visitWidget(widget, index, name)
  }
}

function findElements(config: AppConfig, test: (element: ConfigElement) => boolean): ConfigElement[] {
  const found: ConfigElement[] = []
  visitElement(config, (element) => {
    if (test(element)) found.push(element)
  })
  return found
}

/** The segment before the last one: "widgets/Query/Widget" gives "Query". */
function getWidgetNameFromUri(uri: string): string {
  return uri.split('/').at(-2) ?? ''
}

/** Functions for finding elements of a configuration, and for completing manifests. */
const utils = {
  widgetProperties,
  visitElement,

  /** The last element with this ID. "map" returns the map's record. */
  getConfigElementById(config: AppConfig, id: string): ConfigElement | MapElement | undefined {
    return id === 'map' ? config.map : findElements(config, (element) => element.id === id).at(-1)
  },

  getConfigElementByLabel(config: AppConfig, label: string): ConfigElement | MapElement | undefined {
    return label === 'map' ? config.map : findElements(config, (element) => element.label === label).at(-1)
  },

  getConfigElementsByName(config: AppConfig, name: string): (ConfigElement | MapElement)[] {
    return name === 'map'
      ? [config.map]
      : findElements(config, (element) => 'name' in element && element.name === name)
  },

  getControllerWidgets(config: Pick<LiveAppConfig, 'visitElement'>): WidgetElement[] {
    const found: WidgetElement[] = []
    config.visitElement((element) => {
      if ('isController' in element && element.isController) found.push(element)
    })
    return found
  },

  getWidgetNameFromUri,

  /** The module path of a widget's folder: "widgets/Query/Widget" gives "widgets/Query/". */
  getAmdFolderFromUri(uri: string): string {
    return uri.slice(0, uri.lastIndexOf('/') + 1)
  },

  processWidgetProperties(manifest: Pick<Manifest, 'properties'>): void {
    const properties = (manifest.properties ??= {})
    for (const name of widgetProperties) properties[name] ??= !offByDefault.includes(name)
  },

  isHostedService,
}

export default utils
