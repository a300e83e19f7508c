import Extent from 'corvane/geometry/Extent'
import type CorvaneMap from 'corvane/map'
import { md5 } from 'js-md5'
import applicationKey from 'toolkit/applicationKey'
import type { AppConfig } from './AppConfig'
import tokenUtils from './tokenUtils'
import LayerVisibilityOverrides from './utils/LayerVisibilityOverrides'

export interface LayerOptions {
  [layerInfoId: string]: { visible: boolean }
}

export interface AppState {
  extent?: Extent
  layers?: LayerOptions
}

/** The part of the layer model that is needed here. */
interface Traversable {
  traversal(callback: (layerInfo: { id: string; isVisible(): boolean }) => void): void
}

interface StoredState {
  map?: { extent?: ReturnType<Extent['toJson']>; layers?: LayerOptions }
  appStateMd5?: string
}

let instance: AppStateManager | undefined

/**
 * Stores the map's view and layers for the next visit: one record for each application, valid only for the same map.
 */
export default class AppStateManager {
  rawAppConfig: AppConfig | null = null
  urlParams: Record<string, string | string[]> = {}
  mapMd5: string | null = null
  appStateKey: string | null = null

  static getInstance(urlParams: Record<string, string | string[]> = {}): AppStateManager {
    instance ??= new AppStateManager()
    instance.urlParams = urlParams
    return instance
  }

  setRawAppConfig(config: AppConfig): void {
    this.rawAppConfig = config
  }

  /** Returns the state of the last visit, or an empty one. Never fails. */
  async getPfbAppState(): Promise<AppState> {
    if (tokenUtils.isInConfigOrPreviewWindow() || !this.rawAppConfig?.map) return {}
    const stored = this.read()
    if (stored?.appStateMd5 !== this.getMapMd5()) {
      attempt(() => localStorage.removeItem(this.getKey()))
      return {}
    }
    const state: AppState = {}
    const { extent, layers } = stored.map ?? {}
    if (extent) state.extent = new Extent(extent)
    if (layers) state.layers = layers
    return state
  }

  savePfbAppState(map: CorvaneMap | null | undefined, layerInfos?: Traversable | null): void {
    if (!map || tokenUtils.isInConfigOrPreviewWindow()) return
    const record: StoredState = { map: stateOf(map, layerInfos), appStateMd5: this.getMapMd5() }
    attempt(() => localStorage.setItem(this.getKey(), JSON.stringify(record)))
  }

  private read(): StoredState | undefined {
    return attempt(() => {
      const record = JSON.parse(localStorage.getItem(this.getKey()) ?? 'null')
      return typeof record === 'object' && record ? record : undefined
    })
  }

  private getKey(): string {
    this.appStateKey ??= `pfb_appstate_${applicationKey(this.urlParams)}`
    return this.appStateKey
  }

  /** Identifies the map that a state belongs to. The URL may open another web map than the configuration. */
  private getMapMd5(): string {
    const { itemid, webmap } = this.urlParams
    const webMapId = itemid || webmap
    this.mapMd5 ??= md5(JSON.stringify(this.rawAppConfig?.map ?? null) + (webMapId ? `#${webMapId}` : ''))
    return this.mapMd5
  }
}

/** The state of a map in a form that can be stored. */
export function stateOf(map: CorvaneMap, layerInfos?: Traversable | null): NonNullable<StoredState['map']> {
  const layers: LayerOptions = {}
  layerInfos?.traversal((info) => {
    layers[info.id] = { visible: LayerVisibilityOverrides.isVisibleWithoutTools(info) }
  })
  const { xmin, ymin, xmax, ymax, spatialReference } = map.intendedView.extent
  const { wkid, wkt } = spatialReference
  return { extent: { xmin, xmax, ymin, ymax, spatialReference: { wkid, wkt } }, layers }
}

/** Local storage may be full, blocked, or contain something else. The application works without it. */
function attempt<T>(action: () => T): T | undefined {
  try {
    return action()
  } catch (error) {
    console.warn('The application state could not be read or saved.', error)
    return undefined
  }
}
