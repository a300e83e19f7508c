import AttributeInspector from 'corvane/controls/AttributeInspector'
import EditSaver from 'corvane/controls/editing/saving/EditSaver'
import InputBackup from 'corvane/controls/editing/saving/InputBackup'
import type LayerEdit from 'corvane/controls/editing/saving/LayerEdit'
import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import Graphic, { type Attributes } from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import jsapi from 'corvane/nls/jsapi'
import Message from 'kesto/controls/Message'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type { Markup } from 'toolkit/template'
import type texts from './nls/strings.json'

interface Options {
  map: CorvaneMap
  feature: Graphic
  layer: FeatureLayer
  popupInfo: PopupInfo | null
  /** The feature's title, as HTML. */
  title: Markup
  nls: typeof texts
  /** Called after the feature has been deleted. */
  onDelete: () => void
}

/** A form in the map's pop-up for editing or deleting a saved incident. */
export default class FeatureEditor extends Control {
  private inspector: AttributeInspector
  /** The feature as the form showed it at first. Others may have changed it since. */
  private original: Graphic
  /** Changed values. Only these are sent, and the feature itself doesn't change until they are saved. */
  private changes: Attributes = {}
  private inputBackup: InputBackup

  constructor(private options: Options) {
    super({ baseClass: 'kesto-saved-incident' })
    const { map, feature, layer, popupInfo, nls } = options
    this.original = new Graphic(feature.geometry, null, { ...feature.attributes })
    const info = { featureLayer: layer, showAttachments: false, isEditable: true }
    const canEdit = (name: string) => layer.fields.find((field) => field.name === name)?.editable
    const fieldInfos = popupInfo?.fieldInfos
      ?.filter(({ fieldName, isEditable }) => isEditable !== false && canEdit(fieldName))
      .map(({ fieldName, label = fieldName }) => ({ fieldName, label, isEditable: true }))
    const inspector = new AttributeInspector({
      layerInfos: [{ ...info, ...(fieldInfos?.length && { fieldInfos }) }],
      hideNavButtons: true,
    })
    this.inspector = this.own(inspector)
    this.domNode.append(inspector.domNode)
    // Edit a copy, so that changes to the feature don't affect what the user enters.
    inspector.showFeature(new Graphic(null, null, { ...feature.attributes }), layer)
    inspector.on('attribute-change', ({ feature: { attributes }, fieldName, fieldValue }) => {
      attributes[fieldName] = fieldValue
      if (fieldValue === (this.original.attributes[fieldName] ?? null)) delete this.changes[fieldName]
      else this.changes[fieldName] = fieldValue
    })
    inspector.on('delete', () => this.confirmDelete())
    const updateButton = make('button', 'atiButton', { type: 'button', textContent: nls.update_btn })
    updateButton.addEventListener('click', () => void this.update())
    inspector.deleteBtn.domNode.before(updateButton)
    const readValues = () => ({
      before: this.original.attributes,
      after: { ...this.changes, ...inspector.enteredValues.after },
    })
    this.inputBackup = new InputBackup(inspector, readValues, () => {
      this.clearChanges()
      if (!map.destroyed) map.infoWindow.hide()
    })
    // On phones, the pop-up can collapse and reopen with its content. The user has left only if it's no longer showing.
    this.watchSize(
      () => this.domNode.checkVisibility() || map.infoWindow.isShowing || this.handleClose(),
      this.domNode,
    )
  }

  override destroy(): void {
    this.handleClose()
    super.destroy()
  }

  private get changedFeature(): Graphic {
    const { objectIdField: id } = this.options.layer
    return new Graphic(null, null, { ...this.changes, [id]: this.original.attributes[id] })
  }

  /** Offers unsaved changes on the map, because the pop-up may have switched to something else by itself. */
  private handleClose(): void {
    this.inspector.commit()
    if (!Object.keys(this.changes).length) this.clearChanges()
    // If the map is gone, the next page offers the changes.
    else if (!this.options.map.destroyed) void this.save({ hasInvalidInput: true })
  }

  private async update(): Promise<void> {
    this.inspector.commit()
    if (!this.inspector.validate()) return
    const request = Object.keys(this.changes).length ? this.save() : null
    this.options.map.infoWindow.hide()
    if (await request) new Message({ text: this.options.nls.updateComplete })
  }

  private save(options: LayerEdit = {}): Promise<boolean> {
    return this.send({ updates: [this.changedFeature], preUpdates: [this.original], ...options })
  }

  /** Returns whether the edit has been saved. If not, the map keeps it and offers to try again. */
  private async send(edit: LayerEdit): Promise<boolean> {
    const { map, layer } = this.options
    const saving = new EditSaver(map).save([{ layer, ...edit }])
    // From now on, `EditSaver` keeps the changes.
    this.clearChanges()
    return (await saving).length > 0
  }

  private clearChanges(): void {
    this.changes = {}
    this.inputBackup.end()
  }

  private confirmDelete(): void {
    const label = jsapi.widgets.attributeInspector.NLS_deleteFeature
    const dialog = new Message({
      title: label,
      message: this.options.title,
      buttons: [
        {
          label,
          onClick: () => {
            dialog.close()
            void this.deleteFeature()
          },
        },
        { label: kestoNls.common.cancel, classNames: ['kesto-btn-vacation'] },
      ],
    })
  }

  private async deleteFeature(): Promise<void> {
    const { map, nls, onDelete } = this.options
    const request = this.send({ deletes: [this.original], onEnd: (isDeleted) => isDeleted && onDelete() })
    map.infoWindow.hide()
    if (await request) new Message({ text: nls.deleteComplete })
  }
}
