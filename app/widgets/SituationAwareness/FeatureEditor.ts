import AttributeInspector from 'corvane/controls/AttributeInspector'
import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type Graphic from 'corvane/graphic'
import type FeatureEditResult from 'corvane/layers/FeatureEditResult'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import Message from 'kesto/controls/Message'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'
import type texts from './nls/strings.json'

interface Options {
  feature: Graphic
  layer: FeatureLayer
  popupInfo: PopupInfo | null
  nls: typeof texts
}

/** The values of a saved incident in the map's pop-up, to be changed or deleted. */
export default class FeatureEditor extends Control<{ saved: object; deleted: { feature: Graphic } }> {
  private inspector: AttributeInspector
  /** Not the feature's until they are to be saved. */
  private changes: Record<string, unknown> = {}

  constructor(private options: Options) {
    super({ baseClass: 'kesto-saved-incident' })
    const { feature, layer, popupInfo, nls } = options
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
    inspector.on('attribute-change', ({ fieldName, fieldValue }) => (this.changes[fieldName] = fieldValue))
    inspector.on('delete', () => void this.remove())
    const update = make('button', 'atiButton', { type: 'button', textContent: nls.update_btn })
    update.addEventListener('click', () => void this.update())
    inspector.deleteBtn.domNode.before(update)
  }

  private async update(): Promise<void> {
    const { inspector, options } = this
    const { feature, layer, nls } = options
    inspector.commit()
    if (!inspector.validate()) return
    Object.assign(feature.attributes, this.changes)
    const isSaved = await attempt(async () => (await send(layer, [], [feature])).updates)
    if (isSaved) this.tell('saved', nls.updateComplete)
  }

  private async remove(): Promise<void> {
    const { feature, layer, nls } = this.options
    const isGone = await attempt(async () => (await send(layer, [], [], [feature])).deletes)
    if (isGone) this.tell('deleted', nls.deleteComplete)
  }

  private tell(event: 'saved' | 'deleted', message: string): void {
    this.emit(event, { feature: this.options.feature })
    new Message({ message })
  }
}

/** Nobody waits for minutes to learn that an incident isn't saved. */
export function send(layer: FeatureLayer, adds: Graphic[], updates: Graphic[] = [], deletes: Graphic[] = []) {
  return layer.applyEdits(adds, updates, deletes, null, null, { timeout: 30_000 })
}

/** Whether all that was sent is saved; else the user reads why not. */
export async function attempt(send: () => Promise<FeatureEditResult[]>): Promise<boolean> {
  try {
    const refused = (await send()).find(({ success }) => !success)
    if (refused) throw refused.error
    return true
  } catch (error) {
    const { message, details } = (error ?? {}) as { message?: string; details?: string[] }
    new Message({ message: escapeHTML(message || details?.join(' ') || 'Error') })
    return false
  }
}
