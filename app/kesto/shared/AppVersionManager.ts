import type { AppConfig, PanelConfig, Position, WidgetElement } from '../AppConfig'
import BaseVersionManager, { type Version } from './BaseVersionManager'
import utils from './utils'

export default class AppVersionManager extends BaseVersionManager<AppConfig> {
  override versions: Version<AppConfig>[] = [
    {
      version: '1.0',
      description: 'First release for self-hosted portals.',
      upgrader: (config) => config,
      compatible: true,
    },
    {
      version: '1.1',
      description: 'First online release; stand-alone edition 1.0.',
      upgrader: renameOldPanels,
      compatible: true,
    },
    {
      version: '1.2',
      description: 'Online release with splash, time slider and swipe.',
      upgrader: addNewWidgets,
      compatible: true,
    },
    {
      version: '1.3',
      description: 'Two online releases with closeable on-screen widgets.',
      upgrader: toVersion13,
      compatible: true,
    },
    {
      version: '1.4',
      description: 'Online release with more room in the header.',
      upgrader: narrowHeaderPadding,
      compatible: true,
    },
    {
      version: '2.0beta',
      description: 'Beta of the stand-alone edition 2.0.',
      upgrader: keepState,
      compatible: true,
    },
    { version: '2.0', description: 'Current release.', upgrader: (config) => config, compatible: true },
  ]

  isCompatible(oldVersion: unknown, newVersion: unknown): boolean {
    const [from, to] = [this.getVersionIndex(oldVersion), this.getVersionIndex(newVersion)]
    return !this.versions.slice(from + 1, to + 1).some((entry) => entry.compatible === false)
  }
}

function renameOldPanels(config: AppConfig): AppConfig {
  const panel = config.widgetOnScreen?.panel
  const oldUris = ['themes/FoldableTheme/panels/TitlePanel/Panel', 'kesto/BaseWidgetPanel']
  if (panel?.uri && oldUris.includes(panel.uri)) panel.uri = 'kesto/PreloadWidgetIconPanel'
  return config
}

function addNewWidgets(config: AppConfig): AppConfig {
  const list = config.widgetOnScreen?.widgets
  const added = [
    { uri: 'widgets/Splash/Widget', visible: false, positionRelativeTo: 'browser', version: '1.2' },
    { uri: 'widgets/TimeSlider/Widget', visible: false, position: { bottom: 55, left: 7 }, version: '1.2' },
    { uri: 'widgets/Swipe/Widget', visible: false, position: { top: 145, left: 7 }, version: '1.2' },
  ]
  for (const element of added) {
    // The loader adds the IDs of new elements.
    if (list && !findByUri(list, element.uri)) list.push(element as WidgetElement)
  }
  return config
}

function toVersion13(config: AppConfig): AppConfig {
  moveRelativeTo(config)
  const panel = config.widgetOnScreen?.panel
  if (panel?.uri === 'kesto/PreloadWidgetIconPanel') panel.uri = 'kesto/OnScreenWidgetPanel'
  const list = config.widgetOnScreen?.widgets
  if (list) {
    if (config.theme?.name === 'FoldableTheme') addSlots(list)
    replaceGeocoder(list)
    makeCloseable(list)
    list.push({
      uri: 'widgets/ZoomSlider/Widget',
      position: { top: 5, left: 7 },
      version: '1.3',
    } as WidgetElement)
  }
  config.loadingPage ??= {
    backgroundColor: '#508dca',
    backgroundImage: { visible: false },
    loadingGif: {
      visible: true,
      uri: 'configs/loading/images/predefined_loading_1.gif',
      width: 58,
      height: 58,
    },
  }
  return config
}

/** Moves `positionRelativeTo` from elements into their positions. */
function moveRelativeTo(config: AppConfig): void {
  const moveIntoPosition = (owner: { position?: Position; positionRelativeTo?: 'map' | 'browser' }) => {
    owner.position ??= {}
    if (owner.positionRelativeTo) owner.position.relativeTo = owner.positionRelativeTo
    else delete owner.position.relativeTo
  }
  utils.visitElement(config, (element) => {
    const owner = element as {
      position?: Position
      positionRelativeTo?: 'map' | 'browser'
      panel?: PanelConfig
    }
    if (!owner.positionRelativeTo) return
    moveIntoPosition(owner)
    if (owner.panel) moveIntoPosition(owner.panel)
  })
  for (const panel of [config.widgetOnScreen?.panel, config.widgetPool?.panel]) {
    if (panel?.positionRelativeTo) moveIntoPosition(panel)
  }
}

/** Adds two slots for icons to the foldable theme, in the same row as the others. */
function addSlots(list: WidgetElement[]): void {
  const fifth = list[4]
  if (!fifth) return
  const edge = fifth.position && 'top' in fifth.position ? { top: 45 } : { bottom: 55 }
  const slots = [205, 255].map((left) => ({ position: { left, ...edge } }) as WidgetElement)
  list.splice(7, 0, ...slots)
}

function replaceGeocoder(list: WidgetElement[]): void {
  const geocoder = findByUri(list, 'widgets/Geocoder/Widget')
  if (!geocoder || findByUri(list, 'widgets/Search/Widget')) return
  geocoder.uri = 'widgets/Search/Widget'
  geocoder.name = 'Search'
}

/**
 * Turns the swipe tool and time slider into icons, or removes them if they are hidden. The swipe tool moves to the
 * first empty slot, and is also removed if there is none.
 */
function makeCloseable(list: WidgetElement[]): void {
  for (let i = list.length - 1; i >= 0; i--) {
    const element = list[i]!
    if (element.uri === 'widgets/Swipe/Widget' && !element.closeable) {
      list.splice(i, 1)
      const slotIndex = list.findIndex((entry) => !entry.uri)
      if (element.visible === false || slotIndex < 0) continue
      element.closeable = true
      element.position = list[slotIndex]!.position
      list[slotIndex] = element
    } else if (element.uri === 'widgets/TimeSlider/Widget') {
      if (element.visible === false) list.splice(i, 1)
      else element.closeable = true
    }
  }
}

function narrowHeaderPadding(config: AppConfig): AppConfig {
  const name = config.theme?.name
  if (name !== 'FoldableTheme' && name !== 'ZavazidOduTheme') return config
  for (const element of config.widgetOnScreen?.widgets ?? []) {
    const isHeader = element.uri === `themes/${name}/widgets/HeaderController/Widget`
    if (isHeader && element.position?.paddingRight === 310) element.position.paddingRight = 275
  }
  return config
}

function keepState(config: AppConfig): AppConfig {
  config.keepAppState = true
  return config
}

function findByUri(list: WidgetElement[], uri: string): WidgetElement | undefined {
  return list.find((element) => element.uri === uri)
}
