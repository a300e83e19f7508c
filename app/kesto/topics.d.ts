import type { ExtentJSON } from 'corvane/geometry/Geometry'
import type { Credential } from 'corvane/IdentityManager'
import type CorvaneMap from 'corvane/map'
import type { LiveAppConfig, Position } from './AppConfig'
import type BaseWidget from './BaseWidget'
import type SingleFilter from './controls/SingleFilter'
import type LayerInfo from './LayerInfos/LayerInfo'

/** The widget that publishes data. This can also be `framework`. */
type Publisher = [widgetName: string, widgetId: string]

declare module 'toolkit/topic' {
  interface Topics {
    appConfigLoaded: [config: LiveAppConfig]
    /** `changed` depends on the reason: for "widgetChange", it is the element; for "mapChange", the map's record. */
    appConfigChanged: [config: LiveAppConfig, reason: string, changed?: unknown]

    mapLoaded: [map: CorvaneMap]
    mapChanged: [map: CorvaneMap]
    beforeMapDestory: [map: CorvaneMap]
    mapCreatedFailed: []
    /** The map's distance from the edges. Edges that are left out stay as they are. */
    changeMapPosition: [position: Position]
    syncExtent: [{ extent: ExtentJSON }]

    widgetCreated: [widget: BaseWidget]
    widgetActived: [widget: BaseWidget]
    /** A panel opens on a phone, where there is room for only one. */
    phoneAreaClaimed: []
    preloadWidgetsLoaded: []
    openWidget: [id: string]

    publishData: [...Publisher, data: unknown, keepHistory?: boolean]
    /** Without an ID, data of all widgets is fetched. */
    fetchData: [widgetId?: string]
    dataFetched: [...Publisher, data: unknown, history?: unknown[]]
    noData: [widgetName: string | undefined, widgetId: string]
    clearAllData: []
    allDataCleared: []
    removeData: [widgetId: string]
    dataRemoved: [widgetId: string]
    clearDataHistory: [widgetId: string]
    dataHistoryCleared: [widgetId: string]

    userSignIn: [credential: Credential]
    userSignOut: []

    'layerInfos/layerInfo/visibleChanged': [changed: LayerInfo[]]
    'layerInfos/layerInfo/isShowInMapChanged': [changed: LayerInfo[]]

    /** The user has selected another field or comparison. */
    'filter-expression-change': [filter: SingleFilter]

    // Subscribers check the data from the builder.
    // biome-ignore lint/suspicious/noExplicitAny: each topic has a different record
    [change: `builder/${string}`]: [data: any]
  }
}
