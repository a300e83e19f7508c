import AttributeInspector from 'corvane/controls/AttributeInspector'
import EditSaver from 'corvane/controls/editing/saving/EditSaver'
import type LayerEdit from 'corvane/controls/editing/saving/LayerEdit'
import TypedValues from 'corvane/controls/editing/saving/TypedValues'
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
  deleted: () => void
}

/** A form in the map's pop-up for editing or deleting a saved incident. */
export default class FeatureEditor extends Control {
  private inspector: AttributeInspector
  /** The feature as the form showed it at first. Others may have changed it since. */
  private seen: Graphic
  /** Changed values. Only these are sent, and the feature itself doesn't change until they are saved. */
  private changes: Attributes = {}
  private typed: TypedValues

  constructor(private options: Options) {
    super({ baseClass: 'kesto-saved-incident' })
    const { map, feature, layer, popupInfo, nls } = options
    this.seen = new Graphic(feature.geometry, null, { ...feature.attributes })
    const info = { featureLayer: layer, showAttachments: false, isEditable: true }
    const isOpen = (name: string) => layer.fields.find((field) => field.name === name)?.editable
    const fieldInfos = popupInfo?.fieldInfos
      ?.filter(({ fieldName, isEditable }) => isEditable !== false && isOpen(fieldName))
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
      if (fieldValue === (this.seen.attributes[fieldName] ?? null)) delete this.changes[fieldName]
      else this.changes[fieldName] = fieldValue
    })
    inspector.on('delete', () => this.askToRemove())
    const update = make('button', 'atiButton', { type: 'button', textContent: nls.update_btn })
    update.addEventListener('click', () => void this.update())
    inspector.deleteBtn.domNode.before(update)
    const read = () => ({
      before: this.seen.attributes,
      after: { ...this.changes, ...inspector.entered.after },
    })
    this.typed = new TypedValues(inspector, read, () => {
      this.take()
      if (!map.destroyed) map.infoWindow.hide()
    })
    // On phones, the pop-up can collapse and reopen with its content. The user has left only if it's no longer showing.
    this.watchSize(
      () => this.domNode.checkVisibility() || map.infoWindow.isShowing || this.leave(),
      this.domNode,
    )
  }

  override destroy(): void {
    this.leave()
    super.destroy()
  }

  private get changed(): Graphic {
    const { objectIdField: id } = this.options.layer
    return new Graphic(null, null, { ...this.changes, [id]: this.seen.attributes[id] })
  }

  /** Offers unsaved changes on the map, because the pop-up may have switched to something else by itself. */
  private leave(): void {
    this.inspector.commit()
    if (!Object.keys(this.changes).length) this.take()
    // If the map is gone, the next page offers the changes.
    else if (!this.options.map.destroyed) void this.save({ isUnready: true })
  }

  private async update(): Promise<void> {
    this.inspector.commit()
    if (!this.inspector.validate()) return
    const saving = Object.keys(this.changes).length ? this.save() : null
    this.options.map.infoWindow.hide()
    if (await saving) new Message({ text: this.options.nls.updateComplete })
  }

  private save(more: LayerEdit = {}): Promise<boolean> {
    return this.send({ updates: [this.changed], preUpdates: [this.seen], ...more })
  }

  /** Returns whether the edit has been saved. If not, the map keeps it and offers to try again. */
  private async send(edit: LayerEdit): Promise<boolean> {
    const { map, layer } = this.options
    const saving = new EditSaver(map).save([{ layer, ...edit }])
    // From now on, `EditSaver` keeps the changes.
    this.take()
    return (await saving).length > 0
  }

  private take(): void {
    this.changes = {}
    this.typed.end()
  }

  private askToRemove(): void {
    const label = jsapi.widgets.attributeInspector.NLS_deleteFeature
    const dialog = new Message({
      title: label,
      message: this.options.title,
      buttons: [
        {
          label,
          onClick: () => {
            dialog.close()
            void this.remove()
          },
        },
        { label: kestoNls.common.cancel, classNames: ['kesto-btn-vacation'] },
      ],
    })
  }

  private async remove(): Promise<void> {
    const { map, nls, deleted } = this.options
    const deleting = this.send({ deletes: [this.seen], ended: (isDeleted) => isDeleted && deleted() })
    map.infoWindow.hide()
    if (await deleting) new Message({ text: nls.deleteComplete })
  }
}
