import AttributeInspector from 'corvane/controls/AttributeInspector'
import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import Graphic, { type Attributes } from 'corvane/graphic'
import { substitute } from 'corvane/lang'
import type FeatureEditResult from 'corvane/layers/FeatureEditResult'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import jsapi from 'corvane/nls/jsapi'
import offerAgain from 'corvane/unsaved/offerAgain'
import Message from 'kesto/controls/Message'
import Control from 'toolkit/Control'
import keepPage from 'toolkit/keepPage'
import make from 'toolkit/make'
import PageKeeper from 'toolkit/PageKeeper'
import { escapeHTML } from 'toolkit/template'
import type texts from './nls/strings.json'

interface Options {
  map: CorvaneMap
  feature: Graphic
  layer: FeatureLayer
  popupInfo: PopupInfo | null
  nls: typeof texts
}

/** The values of a saved incident in the map's pop-up, to be changed or deleted. */
export default class FeatureEditor extends Control<{ deleted: { feature: Graphic } }> {
  private inspector: AttributeInspector
  /** Not the feature's until they are saved, and all that is sent: others may have changed the rest. */
  private changes: Attributes = {}
  /** While something is typed. */
  private page = this.own(new PageKeeper())

  constructor(private options: Options) {
    super({ baseClass: 'kesto-saved-incident' })
    const { map, feature, layer, popupInfo, nls } = options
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
    inspector.showFeature(feature, layer)
    inspector.on('attribute-change', ({ fieldName, fieldValue }) => {
      if (fieldValue === (feature.attributes[fieldName] ?? null)) delete this.changes[fieldName]
      else this.changes[fieldName] = fieldValue
    })
    inspector.on('delete', () => this.askToRemove())
    const update = make('button', 'atiButton', { type: 'button', textContent: nls.update_btn })
    update.addEventListener('click', () => void this.update())
    inspector.deleteBtn.domNode.before(update)
    this.listen(this.domNode, 'input', () => this.page.keep())
    // On a phone the window folds up, and comes back with what stands in it.
    this.watchSize(() => this.isShown || map.infoWindow.isShowing || this.leave(), this.domNode)
  }

  private get isShown(): boolean {
    return !this.destroyed && this.domNode.checkVisibility()
  }

  override destroy(): void {
    this.leave()
    super.destroy()
  }

  /** What was entered and not saved is offered on the map: the window may have gone to something else by itself. */
  private leave(): void {
    this.inspector.commit()
    const { changes } = this
    this.forget()
    if (Object.keys(changes).length) this.offer(changes)
  }

  private forget(): void {
    this.changes = {}
    this.page.remove()
  }

  private offer(changes: Attributes, reason = ''): void {
    const { map, feature, layer } = this.options
    if (map.destroyed) return
    const text = substitute({ layer: layer.name, reason }, jsapi.widgets.editor.saving.NLS_notChanged)
    const shapes = feature.geometry ? [feature.geometry] : []
    offerAgain(map, text.trim(), shapes, () => void this.save(changes))
  }

  private async update(): Promise<void> {
    this.inspector.commit()
    if (!this.inspector.validate()) return
    const { changes } = this
    this.forget()
    if (Object.keys(changes).length) await this.save(changes)
    else this.options.map.infoWindow.hide()
  }

  private async save(changes: Attributes): Promise<void> {
    const { feature, layer, nls } = this.options
    const { objectIdField: id } = layer
    const updates = [new Graphic(null, null, { ...changes, [id]: feature.attributes[id] })]
    const isSaved = await attempt(
      async () => (await send(layer, [], updates)).updates,
      (reason) => this.keep(changes, reason),
    )
    if (!isSaved) return
    Object.assign(feature.attributes, changes)
    this.end(nls.updateComplete)
  }

  /** In its fields, as long as these show. */
  private keep(changes: Attributes, reason: string): void {
    if (!this.isShown) {
      this.offer(changes, reason)
      return
    }
    this.changes = { ...changes, ...this.changes }
    this.page.keep()
    tell(reason)
  }

  private askToRemove(): void {
    const { feature, layer } = this.options
    const title = feature.getTitle()
    const label = jsapi.widgets.attributeInspector.NLS_deleteFeature
    const dialog = new Message({
      titleLabel: label,
      message: typeof title === 'string' ? title : escapeHTML(layer.name),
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
    const { feature, layer, nls } = this.options
    const isGone = await attempt(async () => (await send(layer, [], [], [feature])).deletes)
    if (!isGone) return
    this.forget()
    this.emit('deleted', { feature })
    this.end(nls.deleteComplete)
  }

  private end(message: string): void {
    // Somebody may look at something else by now.
    if (this.isShown) this.options.map.infoWindow.hide()
    new Message({ message })
  }
}

/** Nobody waits for minutes to learn that an incident isn't saved. Until it is known, the page is kept. */
export async function send(
  layer: FeatureLayer,
  adds: Graphic[],
  updates: Graphic[] = [],
  deletes: Graphic[] = [],
) {
  const page = keepPage()
  try {
    return await layer.applyEdits(adds, updates, deletes, null, null, { timeout: 30_000 })
  } finally {
    page.remove()
  }
}

export function tell(text: string): void {
  new Message({ message: escapeHTML(text) })
}

/** Whether all that was sent is saved; else the user reads why not. */
export async function attempt(
  send: () => Promise<FeatureEditResult[]>,
  tellWhy: (reason: string) => void = tell,
): Promise<boolean> {
  try {
    const refused = (await send()).find(({ success }) => !success)
    if (refused) throw refused.error
    return true
  } catch (error) {
    const { message, details } = (error ?? {}) as { message?: string; details?: string[] }
    tellWhy(message || details?.join(' ') || 'Error')
    return false
  }
}
