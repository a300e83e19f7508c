import topic from 'toolkit/topic'
import WidgetManager from './WidgetManager'

interface Entry {
  current: unknown
  history?: unknown[]
}

let instance: DataManager | undefined

/** Keeps what widgets publish, so that a widget that opens later can fetch it. */
export default class DataManager {
  _dataStore: Record<string, Entry> = {}

  static getInstance(): DataManager {
    return (instance ??= new DataManager())
  }

  constructor() {
    topic.subscribe('publishData', (name, id, data, keepHistory) =>
      this.onDataPublished(name, id, data, keepHistory),
    )
    topic.subscribe('fetchData', (id) => this.onFetchData(id))
    topic.subscribe('clearAllData', () => this.onClearAllData())
    topic.subscribe('removeData', (id) => this.onRemoveData(id))
    topic.subscribe('clearDataHistory', (id) => this.onClearDataHistory(id))
  }

  onDataPublished(_name: string, widgetId: string, data: unknown, keepHistory = false): void {
    const entry = (this._dataStore[widgetId] ??= { current: data })
    entry.current = data
    if (keepHistory) (entry.history ??= []).push(data)
  }

  /** Publishes the stored data as a topic, so every widget that listens to the publisher receives it. */
  onFetchData(widgetId?: string): void {
    if (widgetId === 'framework') this.publishEntry('framework', 'framework')
    else if (widgetId) this.publishEntry(widgetId, nameOf(widgetId))
    else {
      for (const id of Object.keys(this._dataStore)) {
        const name = nameOf(id)
        if (name !== undefined) this.publishEntry(id, name)
      }
    }
  }

  private publishEntry(widgetId: string, name: string | undefined): void {
    const entry = this._dataStore[widgetId]
    if (entry && name !== undefined)
      topic.publish('dataFetched', name, widgetId, entry.current, entry.history)
    else topic.publish('noData', name, widgetId)
  }

  onClearAllData(): void {
    this._dataStore = {}
    topic.publish('allDataCleared')
  }

  onRemoveData(widgetId: string): void {
    delete this._dataStore[widgetId]
    topic.publish('dataRemoved', widgetId)
  }

  onClearDataHistory(widgetId: string): void {
    const entry = this._dataStore[widgetId]
    if (entry) entry.history = []
    topic.publish('dataHistoryCleared', widgetId)
  }
}

function nameOf(widgetId: string): string | undefined {
  return WidgetManager.getInstance().getWidgetById(widgetId)?.name
}
