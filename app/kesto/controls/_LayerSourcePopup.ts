import readDescription from 'corvane/readDescription'
import make from 'toolkit/make'
import type { RestInfo } from '../ServiceBrowserRule'
import showFailure from '../utils/showFailure'
import type LayerSource from './_LayerSource'
import type { LayerSourceItem, LayerSourceOptions } from './_LayerSource'
import type { SourceType } from './_SourcePicker'
import LoadingIndicator from './LoadingIndicator'
import Popup, { type PopupOptions } from './Popup'

export interface LayerSourcePopupOptions extends PopupOptions {
  /** The options for the layer source. */
  controlArgs?: LayerSourceOptions
}

/** A layer, with its full description from the service. */
export interface SourcePopupItem extends LayerSourceItem {
  url: string
  definition: RestInfo & { name: string; url: string }
}

/** A dialog to select one layer. It fires "ok" with a `SourcePopupItem`, or "cancel". The caller has to close it. */
export default abstract class LayerSourcePopup extends Popup {
  readonly source: LayerSource
  #indicator = this.own(new LoadingIndicator({ hidden: true }))
  #errorNode = make('p', '', { hidden: true })
  /** The item that was confirmed last. Descriptions of earlier ones are ignored. */
  #pendingItem?: LayerSourceItem

  constructor(
    makeSource: (options: LayerSourceOptions) => LayerSource,
    { controlArgs = {}, ...options }: LayerSourcePopupOptions,
  ) {
    super({ width: 830, height: 560, ...options })
    this.#errorNode.setAttribute('role', 'alert')
    this.source = this.own(makeSource(controlArgs))
    this.contentContainerNode.append(this.#errorNode, this.source.domNode)
    // Cover only the content, so that the dialog can still be closed.
    this.#indicator.placeAt(this.contentContainerNode)
    this.source.on('ok', ([item]) => item && void this.confirmItem(item))
    this.source.on('cancel', () => this.emit('cancel', undefined))
    this.source.startup()
  }

  getSelectedRadioType(): SourceType | undefined {
    return this.source.getSelectedRadioType()
  }

  private async confirmItem(item: LayerSourceItem): Promise<void> {
    this.#pendingItem = item
    const isCurrent = () => this.#pendingItem === item && !this.destroyed
    showFailure(this.#errorNode)
    this.#indicator.show()
    try {
      const { name, url = '' } = item
      const definition = item.definition ?? (await readDescription<RestInfo>(url))
      if (!isCurrent()) return
      this.#indicator.hide()
      // Copy the description, because others use the same object.
      this.emit('ok', { ...item, definition: { ...definition, name, url } })
    } catch (error) {
      console.error(error)
      if (!isCurrent()) return
      this.#indicator.hide()
      showFailure(this.#errorNode, kestoNls.featureLayerSource.failed, () => void this.confirmItem(item))
    }
  }
}
