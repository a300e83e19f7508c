import type { ExtentJSON } from 'corvane/geometry/Geometry'
import type { Credential } from 'corvane/IdentityManager'
import type CorvaneMap from 'corvane/map'
import type { LiveAppConfig, Position } from './AppConfig'
import type BaseWidget from './BaseWidget'
import type SingleFilter from './controls/SingleFilter'
import type LayerInfo from './LayerInfos/LayerInfo'

/** Data that a widget publishes; `framework` does so, too. */
type Publisher = [widgetName: string, widgetId: string]

declare module 'toolkit/topic' {
  interface Topics {
    appConfigLoaded: [config: LiveAppConfig]
    /** What changed: "widgetChange" has the element, "mapChange" the map's record, and so on. */
    appConfigChanged: [config: LiveAppConfig, reason: string, changed?: unknown]

    mapLoaded: [map: CorvaneMap]
    mapChanged: [map: CorvaneMap]
    beforeMapDestory: [map: CorvaneMap]
    mapCreatedFailed: []
    /** The edges that the map leaves free; those that aren't named stay. */
    changeMapPosition: [position: Position]
    syncExtent: [{ extent: ExtentJSON }]

    widgetCreated: [widget: BaseWidget]
    widgetActived: [widget: BaseWidget]
    /** A panel opens, and there is room for one. */
    phoneTaken: []
    preloadWidgetsLoaded: []
    openWidget: [id: string]

    publishData: [...Publisher, data: unknown, keepHistory?: boolean]
    /** Without an id, of all widgets. */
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

    /** Another field or another comparison was chosen. */
    'filter-expression-change': [filter: SingleFilter]

    // What the application's builder sends is checked where it is taken.
    // biome-ignore lint/suspicious/noExplicitAny: each has a record of its own
    [change: `builder/${string}`]: [data: any]
  }
}
