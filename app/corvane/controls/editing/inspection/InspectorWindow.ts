import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'
import type Point from '../../../geometry/Point'
import type ScreenPoint from '../../../geometry/ScreenPoint'
import type Graphic from '../../../graphic'
import type InfoWindowBase from '../../../InfoWindowBase'
import { substitute } from '../../../lang'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type CorvaneMap from '../../../map'
import jsapi from '../../../nls/jsapi'
import AttributeInspector, { type LayerInfo } from '../../AttributeInspector'
import type Popup from '../../Popup'
import InputBackup from '../saving/InputBackup'
import findWindowPosition from './findWindowPosition'

export interface InspectorWindowOptions {
  map: CorvaneMap
  layerInfos: LayerInfo[]
  /** A custom inspector, which stays where the caller has put it. */
  attributeInspector?: AttributeInspector
  infoWindow: InfoWindowBase
  datePackage?: unknown
  /** User names by layer ID. */
  userIds: Record<string, string | undefined>
}

/** What only `Popup` has, and not every info window. */
type PopupMembers = Pick<
  Popup,
  '_setPagerCallbacks' | '_prevFeatureButton' | '_nextFeatureButton' | 'reposition' | 'clearFeatures'
>

/** Width and height in pixels. */
const size = [350, 375] as const

/** Shows the values of the edited feature in the map's pop-up. */
export default class InspectorWindow {
  inspector!: AttributeInspector
  /** Whether the window has buttons to page through features. */
  readonly hasPager: boolean
  readonly isCustom: boolean
  #listeners: Handle | null = null
  #firstFeature: Graphic | undefined
  #note = make('p', 'corvaneEditorNote')
  #window: InfoWindowBase & Partial<PopupMembers>

  constructor(
    private options: InspectorWindowOptions,
    /** Called when the window shows another feature, or closes. */
    private onLeave: () => void,
  ) {
    const { infoWindow, attributeInspector } = options
    this.#window = infoWindow
    this.hasPager = '_setPagerCallbacks' in infoWindow
    this.isCustom = !!attributeInspector
  }

  /** Whether the map still uses this window. Code that replaces it also handles the map's clicks. */
  get isOnMap(): boolean {
    return this.options.map.infoWindow === this.#window
  }

  get isShowing(): boolean {
    return this.#window.isShowing
  }

  /** Whether the form shows a feature's values, and with them any errors. */
  showsFeature(feature: Graphic): boolean {
    return !this.inspector.destroyed && this.isShowing && this.inspector._currentFeature === feature
  }

  /**
   * Creates a new inspector, unless the caller has provided one. In a layer where users can only add features, each
   * inspector lets them fill in only one.
   */
  createInspector(addListeners: (inspector: AttributeInspector) => Handle): void {
    const { layerInfos, datePackage, attributeInspector } = this.options
    const [width, height] = size
    this.#listeners?.remove()
    this.inspector =
      attributeInspector ??
      new AttributeInspector({ layerInfos, hideNavButtons: this.hasPager, datePackage }, make('div'))
    if (!attributeInspector) {
      this.#window.clearFeatures?.()
      this.#window.setContent(this.inspector)
      this.inspector.domNode.before(this.#note)
      this.inspector.startup()
      this.#window.setTitle(jsapi.widgets.attributeInspector.NLS_title)
      this.#window.resize(width, height)
      // When another tool replaces the form, the window's buttons page through that tool's features instead.
      this.inspector.own({ remove: () => this.#window._setPagerCallbacks?.() })
    }
    const { inspector } = this
    if (this.hasPager) this.#window._setPagerCallbacks!(inspector, inspector.next, inspector.previous)
    this.setPages([])
    this.#listeners = handles(
      addListeners(inspector),
      new InputBackup(inspector),
      // Commit the last input, no matter how the window is closed.
      this.#window.on('hide', () => {
        inspector.commit()
        inspector.showInvalidInput()
        this.onLeave()
      }),
    )
  }

  /** Sets the features to page through. Page 1 is the first of them. */
  setPages(features: Graphic[]): void {
    this.#firstFeature = features[0]
    this.#updatePager(features.length)
  }

  #updatePager(count: number): void {
    const isSingle = count < 2
    for (const name of ['_prevFeatureButton', '_nextFeatureButton'] as const)
      this.#window[name]?.classList.toggle('hidden', isSingle)
    const nameNode = this.inspector.domNode.querySelector<HTMLElement>('.atiLayerName')
    if (nameNode) nameNode.style.display = isSingle ? 'none' : 'block'
  }

  /** Without `point`, the window stays where it is. */
  show(feature: Graphic, layer: FeatureLayer | null, point?: Point | null): void {
    const { inspector } = this
    if (inspector._currentFeature !== feature) inspector.showFeature(feature, layer)
    const { _selection: all, _numFeatures: total } = inspector
    // Page numbers start at the clicked feature, and wrap around after the last one.
    const firstIndex = Math.max(0, all.indexOf(this.#firstFeature!))
    const index = ((all.indexOf(feature) - firstIndex + total) % total) + 1
    const title = total > 1 ? substitute({ index, total }, jsapi.widgets.popup.NLS_pagingInfo) : layer?.name
    this.#updatePager(total)
    this.#window.setTitle(escapeHTML(title || jsapi.widgets.attributeInspector.NLS_title))
    this.#note.textContent = getReadOnlyReason(feature, layer, this.options.userIds)
    this.#note.hidden = !this.#note.textContent
    if (point) this.showBeside(feature, point)
    this.onLeave()
  }

  /** Puts the window beside the feature, so that the user can see and reshape it, or at `point` if there is no room. */
  showBeside(feature: Graphic, point: Point | ScreenPoint): void {
    const { map } = this.options
    const position = findWindowPosition(feature, map)
    const pixel = 'spatialReference' in point ? map.toScreen(point) : point
    if (position) this.#window.show(map.toMap(position.point), position.anchor)
    else this.#window.show(point, map.getInfoWindowAnchor(pixel))
    // A hidden window can't scroll, so scroll back to the top now.
    if (this.#note.parentElement) this.#note.parentElement.scrollTop = 0
  }

  focus(): void {
    this.#window.focus()
  }

  /** If the focus was in the window, for example on its Delete button, it moves to the map. */
  hide(): void {
    const hadFocus = this.#window.domNode.contains(document.activeElement)
    this.#window.hide()
    if (hadFocus && !this.isShowing) this.options.map.surface.focus({ preventScroll: true })
  }

  /** Call this after the content of the window has changed. */
  reposition(): void {
    if (this.isShowing) this.#window.reposition?.()
  }

  /** Calls back once, when the window closes. */
  onceHidden(callback: () => void): Handle {
    return this.#window.once('hide', callback)
  }

  destroy(): void {
    this.#listeners?.remove()
    this.inspector.commit()
    this.hide()
    this.onLeave()
    this.inspector.destroy()
    if (this.hasPager) this.#window._setPagerCallbacks!()
    this.#window.clearFeatures?.()
  }
}

/** Why the user can't edit a feature. Empty if they can, or if the feature isn't saved yet. */
function getReadOnlyReason(
  feature: Graphic,
  layer: FeatureLayer | null,
  userIds: InspectorWindowOptions['userIds'],
): string {
  const { NLS_notTheirs, NLS_notAny } = jsapi.widgets.editor
  if (!layer?.isSelected(feature)) return ''
  if (!layer.getEditCapabilities().canUpdate) return NLS_notAny
  return layer.getEditCapabilities({ feature, userId: userIds[layer.id] }).canUpdate ? '' : NLS_notTheirs
}
