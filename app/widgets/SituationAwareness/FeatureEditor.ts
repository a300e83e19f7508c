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
  /** What people call it; markup. */
  title: Markup
  nls: typeof texts
  /** It isn't stored any more. */
  deleted: () => void
}

/** The values of a saved incident in the map's pop-up, to be changed or deleted. */
export default class FeatureEditor extends Control {
  private inspector: AttributeInspector
  /** As it stands in the form: others may change it meanwhile. */
  private seen: Graphic
  /** Not the feature's until they are saved, and all that is sent. */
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
    // What is entered stays there, whatever becomes of the feature.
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
    // On a phone the window folds up, and comes back with what stands in it.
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

  /** What was entered and not saved is offered on the map: the window may have gone to something else by itself. */
  private leave(): void {
    this.inspector.commit()
    if (!Object.keys(this.changes).length) this.take()
    // Without a map, the next page offers it.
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

  /** Whether it is saved by now; else it waits on the map. */
  private async send(edit: LayerEdit): Promise<boolean> {
    const { map, layer } = this.options
    const saving = new EditSaver(map).save([{ layer, ...edit }])
    // From here on it is kept there.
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
