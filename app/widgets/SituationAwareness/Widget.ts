import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type Geometry from 'corvane/geometry/Geometry'
import { equals } from 'corvane/geometry/geometryEngine'
import Graphic from 'corvane/graphic'
import InfoTemplate from 'corvane/InfoTemplate'
import { substitute } from 'corvane/lang'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import withOwnNames from 'corvane/layers/withOwnNames'
import { openPopupFor } from 'corvane/map/showFeatures'
import jsapi from 'corvane/nls/jsapi'
import offerAgain from 'corvane/unsaved/offerAgain'
import Message from 'kesto/controls/Message'
import IncidentWidget from 'kesto/incident/IncidentWidget'
import { awareness } from 'kesto/incident/twins'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import PageKeeper from 'toolkit/PageKeeper'
import usual from './config.json'
import FeatureEditor, { attempt, send, tell } from './FeatureEditor'
import type texts from './nls/strings.json'

/** Tells what an incident touches, and keeps it in a layer of the map. */
export default class Widget extends IncidentWidget {
  static override baseClass = 'kesto-widget-SAT'
  static override twin = awareness
  static override usual = usual

  declare nls: typeof texts
  /** While the widget is open, its pop-ups are for editing. */
  lyrEdit: FeatureLayer | null = null
  private ownTemplate: InfoTemplate | null = null
  private saveButton: HTMLButtonElement | null = null
  /** What was sent, by object id: services hand it out a little rounded. */
  private saved = new Map<unknown, Geometry | null>()
  /** Sent, but not answered. Of the same graphic the layer asks whether it arrived before it sends it again. */
  private unsaved: Graphic[] = []
  /** After a failed try, until the incident is saved or cleared. */
  private page = new PageKeeper()

  override onOpen(): void {
    super.onOpen()
    void this.takeEditLayer()
  }

  protected override takeLayers(model: LayerInfos): void {
    super.takeLayers(model)
    void this.takeEditLayer()
  }

  override onClose(): void {
    super.onClose()
    this.lyrEdit?.setInfoTemplate(this.ownTemplate)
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
    this.page.remove()
    if (this.saveButton) this.saveButton.disabled = true
  }

  override _drawIncident(event: { geometry: Geometry }): void {
    super._drawIncident(event)
    if (this.saveButton) this.saveButton.disabled = false
  }

  // Saving

  private async takeEditLayer(): Promise<void> {
    if (!this.config.saveEnabled || this.lyrEdit) return
    const model = await LayerInfos.getInstance(this.map, this.map.itemInfo).catch(() => null)
    const info = model?.getLayerInfoById(this.config.editLayer ?? '')
    const layer = (await info?.getLayerObject().catch(() => null)) as FeatureLayer | null | undefined
    if (!info || !layer || this.lyrEdit || this.state === 'closed') return
    this.lyrEdit = layer
    this.ownTemplate = layer.infoTemplate
    const title = (feature: Graphic) => this.ownTemplate?.getTitle(feature) ?? info.title ?? ''
    layer.setInfoTemplate(new InfoTemplate(title, (feature) => this.edit(feature, layer, info)))
  }

  async _saveIncident(): Promise<void> {
    const { nls, lyrBuffer, lyrEdit, config, saveButton } = this
    if (!this.incident || !saveButton) return
    if (!lyrBuffer.graphics.length || !lyrEdit) {
      new Message({ message: lyrEdit ? nls.notPolySave : nls.noEditLayer })
      return
    }
    const { attributes = {} } = withOwnNames(config.editTemplate, lyrEdit.fields)?.prototype ?? {}
    const features = lyrBuffer.graphics.map(
      ({ geometry }) =>
        this.unsaved.find((feature) => feature.geometry === geometry) ??
        new Graphic(geometry, null, structuredClone(attributes)),
    )
    this.unsaved = features
    // A second click would save it twice.
    saveButton.disabled = true
    saveButton.ariaBusy = 'true'
    await this.save(features, lyrEdit)
    saveButton.disabled = !this.incident
    saveButton.ariaBusy = null
  }

  private async save(features: Graphic[], layer: FeatureLayer): Promise<void> {
    let objectId = 0
    const isSaved = await attempt(
      async () => {
        const { adds } = await send(layer, features)
        objectId = adds[0]!.objectId
        this.saved.set(objectId, features[0]!.geometry)
        return adds
      },
      (reason) => this.tellUnsaved(features, layer, reason),
    )
    if (!isSaved) return
    this.unsaved = this.unsaved.filter((feature) => !features.includes(feature))
    // Who marks the next incident meanwhile isn't to be led back to this one.
    if (this.isMarked(features)) {
      this.page.remove()
      await this._updatePopup(objectId)
    }
    new Message({ message: this.nls.editComplete })
  }

  /** An incident that is still marked can be saved from there; any other is offered on the map. */
  private tellUnsaved(features: Graphic[], layer: FeatureLayer, reason: string): void {
    const isMarked = this.isMarked(features)
    if (isMarked) this.page.keep()
    if (isMarked || this.map.destroyed) {
      tell(reason)
      return
    }
    const text = substitute({ layer: layer.name, reason }, jsapi.widgets.editor.saving.NLS_notAdded)
    const shapes = features.flatMap(({ geometry }) => geometry ?? [])
    offerAgain(this.map, text, shapes, () => void this.save(features, layer))
  }

  private isMarked([feature]: Graphic[]): boolean {
    return this.lyrBuffer.graphics.some(({ geometry }) => geometry === feature!.geometry)
  }

  /** Opens the pop-up of a saved feature. */
  async _updatePopup(objectId: number): Promise<void> {
    const found = await this.lyrEdit?.selectFeatures({ objectIds: [objectId] }).catch(() => [])
    if (found?.length) await openPopupFor(this.map, found)
  }

  /** The pop-up may outlast the open widget. */
  private edit(feature: Graphic, layer: FeatureLayer, info: LayerInfo): HTMLElement {
    const popupInfo = info.getPopupInfo() as PopupInfo | null
    const { map, nls } = this
    const editor = new FeatureEditor({ map, feature, popupInfo, layer, nls })
    editor.on('deleted', () => {
      const id = feature.attributes[layer.objectIdField]
      const shape = this.saved.get(id) ?? feature.geometry
      const shapes = [this.incident, this.buffer].flatMap((graphic) => graphic?.geometry ?? [])
      if (shapes.some((own) => equals(own, shape))) this._clear()
    })
    return editor.domNode
  }
}
