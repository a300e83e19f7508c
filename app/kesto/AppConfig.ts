import type { ProxyRule } from 'corvane/config'
import type { ExtentJSON, PointJSON } from 'corvane/geometry/Geometry'

/**
 * Offsets and sizes. Numbers are pixels, and strings are CSS values. Left and right are swapped on right-to-left pages.
 */
export interface Position {
  left?: number | string
  top?: number | string
  right?: number | string
  bottom?: number | string
  width?: number | string
  height?: number | string
  padding?: number | string
  paddingLeft?: number | string
  paddingRight?: number | string
  paddingTop?: number | string
  paddingBottom?: number | string
  zIndex?: number | string
  relativeTo?: 'map' | 'browser'
}

export interface PanelConfig {
  /** Module id of the panel's class. */
  uri?: string
  position?: Position
  options?: Record<string, unknown>
  /** Replaced by `position.relativeTo` in version 1.3. */
  positionRelativeTo?: 'map' | 'browser'
}

/** What a widget's folder contains, and how the widget behaves. Each file is expected unless its flag is false. */
export interface ManifestFlags {
  inPanel: boolean
  hasLocale: boolean
  hasStyle: boolean
  hasConfig: boolean
  hasUIFile: boolean
  hasSettingPage: boolean
  hasSettingUIFile: boolean
  hasSettingLocale: boolean
  hasSettingStyle: boolean
  keepConfigAfterMapSwithched: boolean
  isController: boolean
  hasVersionManager: boolean
  isThemeWidget: boolean
  supportMultiInstance: boolean
}

export type I18nLabels = Record<string, string | undefined>

export interface Manifest {
  name: string
  version: string
  label?: string
  '2D'?: boolean
  '3D'?: boolean
  support2D?: boolean
  support3D?: boolean
  properties?: Partial<ManifestFlags>
  /** The folder's URL, with a slash at the end. */
  url?: string
  amdFolder?: string
  category?: 'widget' | 'theme'
  icon?: string
  i18nLabels?: I18nLabels
}

export interface ThemeManifest extends Manifest {
  styles: { name: string; label?: string; description?: string; styleColor?: string }[]
  layouts: { name: string; label?: string; description?: string }[]
  [labels: `i18nLabels_${'layout' | 'style'}_${string}`]: I18nLabels
}

/** A widget of the configuration. Everything from `gid` on exists at run time only. */
export interface WidgetElement extends Partial<ManifestFlags> {
  id: string
  uri?: string
  name?: string
  label?: string
  icon?: string
  config?: Record<string, unknown> | string
  version?: string
  visible?: boolean
  openAtStart?: boolean
  position?: Position
  positionRelativeTo?: 'map' | 'browser'
  closeable?: boolean
  panel?: PanelConfig
  index?: number
  controlledWidgets?: string[] | 'all'
  controlledGroups?: string[] | 'all'
  isPreconfiguredInTheme?: boolean

  gid?: string
  isOnScreen?: boolean
  manifest?: Manifest
  folderUrl?: string
  amdFolder?: string
  configFile?: string
  thumbnail?: string
  widgets?: undefined
}

export interface GroupElement {
  id: string
  label?: string
  icon?: string
  widgets: WidgetElement[]
  panel?: PanelConfig
  openAtStart?: boolean
  index?: number
  visible?: boolean
  isPreconfiguredInTheme?: boolean

  gid?: string
  isOnScreen?: boolean
  openType?: 'openAll' | 'dropDown'
  uri?: undefined
}

/** One widget or group of the configuration. */
export type ConfigElement = WidgetElement | GroupElement

export interface Section {
  widgets?: WidgetElement[]
  groups?: GroupElement[]
  panel?: PanelConfig
}

export interface MapOptions {
  extent?: ExtentJSON
  center?: PointJSON | [number, number]
  scale?: number
  zoom?: number
  lods?: { level: number; resolution: number; scale: number }[]
  infoWindow?: Record<string, unknown>
  camera?: unknown
  [option: string]: unknown
}

export interface MapElement {
  id?: 'map'
  itemId?: string
  portalUrl?: string
  position?: Position
  mapOptions?: MapOptions
  '3D'?: boolean
  basemaps?: Record<string, unknown>[]
  operationallayers?: Record<string, unknown>[]
}

export interface LoadingImage {
  visible?: boolean
  uri?: string
  width?: number
  height?: number
}

export interface AppConfig {
  /** The framework version that the configuration was written for. */
  pfbVersion?: string
  portalUrl?: string
  appId?: string
  title?: string
  subtitle?: string
  logo?: string
  links?: { label: string; url: string }[]
  about?: string
  theme?: { name: string; styles?: string[]; version?: string }
  map: MapElement
  widgetOnScreen: Section
  widgetPool: Section
  mobileLayout?: Record<string, unknown>
  loadingPage?: { backgroundColor?: string; backgroundImage?: LoadingImage; loadingGif?: LoadingImage }
  httpProxy?: {
    useProxy?: boolean
    alwaysUseProxy?: boolean
    url?: string
    rules?: ProxyRule[]
  }
  keepAppState?: boolean
  isWebTier?: boolean
  geometryService?: string
  bingMapsKey?: string
  _buildInfo?: { widgetManifestsMerged?: boolean }

  mode?: 'config' | 'preview'
  oldPfbVersion?: string
  isUpgraded?: boolean
  _appData?: Record<string, unknown>
  templateConfig?: Record<string, unknown>
  isTemplateApp?: boolean
  _originConfig?: AppConfig
  [runTime: string]: unknown
}

/** The configuration manager's copy, with its functions attached. */
export interface LiveAppConfig extends AppConfig {
  getConfigElementById(id: string): ConfigElement | MapElement | undefined
  getConfigElementsByName(name: string): (ConfigElement | MapElement)[]
  visitElement(callback: (element: ConfigElement, info: ElementVisitInfo) => void): void
  getCleanConfig(): AppConfig
}

export interface ElementVisitInfo {
  index: number
  isWidget: boolean
  groupId: string
  isThemeWidget: boolean
  isOnScreen: boolean
}
