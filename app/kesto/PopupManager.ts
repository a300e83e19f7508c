import type CorvaneMap from 'corvane/map'
import topic from 'toolkit/topic'
import type MapManager from './MapManager'
import type { PopupUnion } from './MapManager'
import EditAction from './PopupActions/EditAction'
import RelatedRecordAction from './PopupActions/RelatedRecordAction'

interface Action {
  name: string
  destroy(): void
}

let instance: PopupManager | undefined

/** Gives both pop-ups of every map their buttons for related records and for editing. */
export default class PopupManager {
  map?: CorvaneMap
  popupUnion: PopupUnion = {}
  actions: Action[] = []

  static getInstance(mapManager: MapManager): PopupManager {
    return (instance ??= new PopupManager(mapManager))
  }

  constructor(readonly mapmanager: MapManager) {
    topic.subscribe('mapLoaded', (map: CorvaneMap) => this.onMapLoadedOrChanged(map))
    topic.subscribe('mapChanged', (map: CorvaneMap) => this.onMapLoadedOrChanged(map))
  }

  onMapLoadedOrChanged(map: CorvaneMap): void {
    this.cleanActions()
    this.init(map)
  }

  init(map: CorvaneMap): void {
    this.map = map
    this.popupUnion = this.mapmanager.getMapInfoWindow()
    const options = { map, popupUnion: this.popupUnion, appConfig: this.mapmanager.appConfig }
    this.addAction(new RelatedRecordAction({ name: 'showRelatedRecordAction', ...options }))
    this.addAction(new EditAction({ name: 'editAction', ...options }))
  }

  addAction(action: Action): void {
    this.actions.push(action)
  }

  removeAction(name: string): void {
    const index = this.actions.findIndex((action) => action.name === name)
    if (index >= 0) this.actions.splice(index, 1)[0]!.destroy()
  }

  cleanActions(): void {
    for (const action of this.actions.splice(0)) action.destroy()
  }
}
