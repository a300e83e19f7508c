import EditSaver from 'corvane/controls/editing/saving/EditSaver'
import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type Geometry from 'corvane/geometry/Geometry'
import { equals } from 'corvane/geometry/geometryEngine'
import Graphic from 'corvane/graphic'
import InfoTemplate from 'corvane/InfoTemplate'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import { getSubmissionKey, markUnconfirmed } from 'corvane/layers/features/submissionKeys'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import { openPopupFor } from 'corvane/map/showFeatures'
import showNoticeWhile from 'corvane/map/showNoticeWhile'
import jsapi from 'corvane/nls/jsapi'
import Message from 'kesto/controls/Message'
import { getStoredNames } from 'kesto/findLayersOnMap'
import IncidentWidget from 'kesto/incident/IncidentWidget'
import { awareness } from 'kesto/incident/WidgetVariant'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import { sanitizeHTML } from 'toolkit/html'
import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'
import withTimeout from 'toolkit/withTimeout'
import defaults from './config.json'
import FeatureEditor from './FeatureEditor'
import type strings from './nls/strings.json'

const texts = jsapi.widgets.editor.saving
/** How long to wait for a feature's current values, in milliseconds. */
const timeout = 5000

/** Shows what an incident affects, and saves it in a layer of the map. */
export default class Widget extends IncidentWidget {
  static override baseClass = 'kesto-widget-SAT'
  static override variant = awareness
  static override defaults = defaults

  declare nls: typeof strings
  /** The layer for saved incidents. While the widget is open, the layer's pop-ups are for editing. */
  lyrEdit: FeatureLayer | null = null
  private originalTemplate: InfoTemplate | null = null
  private saveButton: HTMLButtonElement | null = null
  /** Geometries as they were sent, by object ID, because services return them slightly rounded. */
  private savedGeometries = new Map<unknown, Geometry | null>()
  /** Requests for the current values of saved incidents whose pop-ups are opening. */
  private pendingReads = new WeakMap<Graphic, Promise<boolean>>()

  override onOpen(): void {
    super.onOpen()
    void this.setUpEditLayer()
  }

  protected override updateTabLayers(model: LayerInfos): void {
    super.updateTabLayers(model)
    void this.setUpEditLayer()
  }

  override onClose(): void {
    super.onClose()
    this.lyrEdit?.setInfoTemplate(this.originalTemplate)
    this.lyrEdit = null
  }

  protected override createTools(): void {
    super.createTools()
    if (!this.config.saveEnabled) return
    this.saveButton = this.addTool(this.nls.saveIncident)
    this.saveButton.disabled = true
  }

  override _clickIncidentsButton(index: number): void {
    if (index === 4) void this._saveIncident()
    else super._clickIncidentsButton(index)
  }

  override _clear(): void {
    super._clear()
    if (this.saveButton) this.saveButton.disabled = true
  }

  /** A new shape is a new incident, so it can be saved again. */
  override _bufferIncident(): void {
    super._bufferIncident()
    if (this.saveButton) this.saveButton.disabled = !this.incident
  }

  // Saving

  private async setUpEditLayer(): Promise<void> {
    if (!this.config.saveEnabled || this.lyrEdit) return
    const model = await LayerInfos.getInstance(this.map, this.map.itemInfo).catch(() => null)
    const { editLayer = '', editLayerNames } = this.config
    const info = model?.findStored(getStoredNames(editLayer, editLayerNames))
    const layer = (await info?.getLayerObject().catch(() => null)) as FeatureLayer | null | undefined
    if (!info || !layer || this.lyrEdit || this.state === 'closed') return
    this.lyrEdit = layer
    this.originalTemplate = layer.infoTemplate
    const getTitle = async (feature: Graphic) => {
      await this.refreshFeature(feature, layer)
      return (await this.originalTemplate?.getTitle(feature)) ?? escapeHTML(info.title ?? '')
    }
    const getContent = async (feature: Graphic) => {
      const title = await getTitle(feature)
      const exists = await this.refreshFeature(feature, layer)
      const { gone: textContent } = kestoNls.grid
      return exists ? this.createEditor(feature, title, layer, info) : make('p', '', { textContent })
    }
    layer.setInfoTemplate(new InfoTemplate(getTitle, getContent))
  }

  async _saveIncident(): Promise<void> {
    const { nls, lyrBuffer, lyrEdit, config, saveButton } = this
    if (!this.incident || !saveButton) return
    if (!lyrBuffer.graphics.length || !lyrEdit) {
      new Message({ text: lyrEdit ? nls.notPolySave : nls.noEditLayer })
      return
    }
    const { attributes = {} } = withLayerFieldNames(config.editTemplate, lyrEdit.fields)?.prototype ?? {}
    const { geometry } = lyrBuffer.graphics[0]!
    const feature = new Graphic(geometry, null, structuredClone(attributes))
    // If this incident may already have been saved, even from an earlier page, don't create a duplicate.
    if (this.savedAs !== undefined) markUnconfirmed(feature, this.savedAs)
    this.savedAs = getSubmissionKey(lyrEdit, feature)
    // Until the edit is saved or discarded, saving again would create a duplicate.
    saveButton.disabled = true
    const isCurrent = () => lyrBuffer.graphics[0]?.geometry === geometry
    const idOf = () => feature.attributes[lyrEdit.objectIdField] as number
    const onEnd = (isSaved: boolean) => {
      if (isSaved) this.savedGeometries.set(idOf(), geometry)
      // Without global IDs, a saved incident is found by its location, among features with higher IDs than this.
      if (isSaved && isCurrent()) this.savedAs ??= idOf() - 1
      saveButton.disabled = !this.incident
    }
    const saved = await new EditSaver(this.map).save([{ layer: lyrEdit, adds: [feature], onEnd }])
    if (!saved.length) return
    // Don't open the pop-up if the user has already marked the next incident.
    if (isCurrent()) await this._updatePopup(idOf())
    new Message({ text: nls.editComplete })
  }

  /** Opens the pop-up of a saved feature. */
  async _updatePopup(objectId: number): Promise<void> {
    const found = await this.lyrEdit?.selectFeatures({ objectIds: [objectId] }).catch(() => [])
    if (found?.length) await openPopupFor(this.map, found)
  }

  /**
   * Updates a feature from the service. Returns false if someone else has deleted it. If the service doesn't respond,
   * the old values are used. That's safe, because they are compared with the stored ones before an edit is saved.
   */
  private refreshFeature(feature: Graphic, layer: FeatureLayer): Promise<boolean> {
    const requestFeature = async () => {
      const objectIds = [feature.attributes[layer.objectIdField] as number]
      const request = withTimeout(timeout, layer.queryFeatures({ objectIds, outFields: ['*'] }))
      const response = await showNoticeWhile(this.map, texts.NLS_selecting, request).catch(() => null)
      const [current] = response?.features ?? [feature]
      if (current)
        feature.setAttributes({ ...feature.attributes, ...current.attributes }).setGeometry(current.geometry)
      else layer.refresh()
      return !!current
    }
    // The pop-up requests its title and its content at the same time, so share the request.
    let pending = this.pendingReads.get(feature)
    if (!pending) {
      pending = requestFeature()
      this.pendingReads.set(feature, pending)
      void pending.then(() => setTimeout(() => this.pendingReads.delete(feature)))
    }
    return pending
  }

  /** The layer is an argument because the pop-up may stay open after the widget has closed. */
  private createEditor(
    feature: Graphic,
    title: string | HTMLElement,
    layer: FeatureLayer,
    info: LayerInfo,
  ): HTMLElement {
    const onDelete = () => {
      const id = feature.attributes[layer.objectIdField]
      const shape = this.savedGeometries.get(id) ?? feature.geometry
      const shapes = [this.incident, this.buffer].flatMap((graphic) => graphic?.geometry ?? [])
      // After a reload, only the global ID shows that the incident was saved as this feature.
      const isSavedIncident = !!this.savedAs && feature.attributes[layer.globalIdField] === this.savedAs
      if (isSavedIncident || shapes.some((other) => equals(other, shape))) this._clear()
    }
    const { map, nls } = this
    return new FeatureEditor({
      map,
      feature,
      popupInfo: info.getPopupInfo() as PopupInfo | null,
      title: sanitizeHTML(typeof title === 'string' ? title : title.innerHTML),
      layer,
      nls,
      onDelete,
    }).domNode
  }
}
