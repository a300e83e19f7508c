import type Point from 'corvane/geometry/Point'
import type Graphic from 'corvane/graphic'
import type InfoWindowBase from 'corvane/InfoWindowBase'
import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import showMarkup from 'toolkit/showMarkup'
import type { PopupUnion } from '../MapManager'

/** What both kinds of pop-up have in common. */
export interface PopupLike {
  domNode: HTMLElement
  selectedIndex: number
  location: Point | null
  /** Only windows that show features have this. */
  getSelectedFeature?(): Graphic | undefined
}

export interface PopupEvent {
  target: PopupLike
  mapPoint?: Point | null
  graphic?: Graphic
}

export interface ButtonInfo {
  label: string
  baseClass: string
  onClick?: (feature: Graphic | undefined, showEvent?: PopupEvent, selectionEvent?: PopupEvent) => void
}

/** An action's button in both pop-ups of a map. */
export default class PopupAction extends Evented<{
  selectionChange: [feature: Graphic | undefined, event: PopupEvent]
}> {
  readonly popupUnion: PopupUnion
  readonly buttonInfo: ButtonInfo
  popup?: InfoWindowBase
  popupMobile?: PopupUnion['mobile']
  /** The buttons in the two pop-ups. The next two fields contain their labels. */
  buttonDomNodes: HTMLElement[] = []
  popupButtonNode: HTMLElement
  popupMobileButtonNode: HTMLElement
  _selectedFeature?: Graphic
  _popupShowEvt?: PopupEvent
  _popupSelectionChangeEvt?: PopupEvent
  #handles: Handle[] = []

  constructor({ popupUnion, buttonInfo }: { popupUnion: PopupUnion; buttonInfo: ButtonInfo }) {
    super()
    this.popupUnion = popupUnion
    this.buttonInfo = buttonInfo
    this.popup = popupUnion.bigScreen
    this.popupMobile = popupUnion.mobile
    this.popupButtonNode = this.addButton(this.popup?.domNode.querySelector('.actionList'))
    const items = document.querySelectorAll('.corvaneMobilePopupInfoView .corvaneMobileInfoViewItem')
    this.popupMobileButtonNode = this.addButton(items[items.length - 1])
    for (const popup of [this.popup, this.popupMobile]) if (popup) this.watchPopup(popup)
  }

  /** Adds the action's button to a pop-up, and returns the button's label. */
  private addButton(container: Element | null | undefined): HTMLElement {
    const button = document.createElement('button')
    button.type = 'button'
    button.className = `action ${this.buttonInfo.baseClass}`
    const label = document.createElement('span')
    showMarkup(label, this.buttonInfo.label)
    button.append(label)
    container?.append(button)
    this.buttonDomNodes.push(button)
    this.#handles.push(
      listen(button, 'click', () =>
        this.buttonInfo.onClick?.(this._selectedFeature, this._popupShowEvt, this._popupSelectionChangeEvt),
      ),
    )
    return label
  }

  private watchPopup(popup: InfoWindowBase): void {
    const target = popup as unknown as PopupLike
    this.#handles.push(
      handles(
        popup.on('selection-change', () => this.onSelectionChange({ target })),
        popup.on('show', () => {
          this._popupShowEvt = { target }
          // The pop-up may show something other than a feature.
          if (!target.getSelectedFeature?.()) this.onSelectionChange({ target })
        }),
      ),
    )
    this._selectedFeature ??= target.getSelectedFeature?.()
  }

  private onSelectionChange(event: PopupEvent): void {
    const feature = event.target.getSelectedFeature?.()
    this._selectedFeature = feature
    if (feature) this._popupSelectionChangeEvt = event
    this.emit('selectionChange', feature, event)
  }

  show(): void {
    for (const button of this.buttonDomNodes) button.style.display = ''
  }

  hide(): void {
    for (const button of this.buttonDomNodes) button.style.display = 'none'
  }

  destroy(): void {
    for (const handle of this.#handles.splice(0)) handle.remove()
    for (const button of this.buttonDomNodes.splice(0)) button.remove()
  }
}
