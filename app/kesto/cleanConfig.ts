import type { AppConfig, ConfigElement, WidgetElement } from './AppConfig'
import shared from './shared/utils'
import { lacksPanel } from './utils/manifest'
import { isEqual, reCreateObject } from './utils/values'

const runTimeMembers = [
  'mode',
  'rawAppConfig',
  '_ssl',
  'getConfigElementById',
  'getConfigElementsByName',
  'getCleanConfig',
  'visitElement',
  'processNoUriWidgets',
  'addElementId',
  'tavoConfig',
  '_itemData',
  'oldPfbVersion',
  '_originConfig',
]

const widgetMembers = [
  'panel',
  'folderUrl',
  'amdFolder',
  'thumbnail',
  'configFile',
  'gid',
  'isOnScreen',
  'manifest',
] as const

/** The form in which a configuration is stored: without what the running application adds. */
export function cleanConfig(config: AppConfig): AppConfig {
  const clean = reCreateObject(config)
  for (const member of runTimeMembers) delete clean[member]
  const onScreenPanel = clean.widgetOnScreen?.panel
  shared.visitElement(clean, (element: ConfigElement) => {
    if (element.visible) delete element.visible
    if (element.widgets) {
      delete element.openType
      if (element.icon === 'kesto/images/group_icon.png') delete element.icon
      if (element.isOnScreen && isEqual(element.panel, onScreenPanel)) delete element.panel
      delete element.isOnScreen
      delete element.gid
    } else cleanWidget(element as WidgetElement)
  })
  return clean
}

function cleanWidget(element: WidgetElement): void {
  if (element.icon === `${element.amdFolder}images/icon.png`) delete element.icon
  // Don't store a default label, because it depends on the user's language.
  if (element.label === element.manifest?.label) delete element.label
  const panelSetting = lacksPanel(element) && { inPanel: false }
  for (const member of [...widgetMembers, ...shared.widgetProperties]) delete element[member]
  Object.assign(element, panelSetting)
}
