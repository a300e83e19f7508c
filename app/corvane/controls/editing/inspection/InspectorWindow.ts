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
import TypedValues from '../saving/TypedValues'
import spotBesideFeature from './spotBesideFeature'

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
type Paged = Pick<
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
  #handle: Handle | null = null
  #first: Graphic | undefined
  #note = make('p', 'corvaneEditorNote')
  #window: InfoWindowBase & Partial<Paged>

  constructor(
    private options: InspectorWindowOptions,
    /** Called when the window shows another feature, or closes. */
    private onLeft: () => void,
  ) {
    const { infoWindow, attributeInspector } = options
    this.#window = infoWindow
    this.hasPager = '_setPagerCallbacks' in infoWindow
    this.isCustom = !!attributeInspector
  }

  /** Whether the map still uses this window. If not, other code has the map's clicks, too. */
  get isOnMap(): boolean {
    return this.options.map.infoWindow === this.#window
  }

  get isShowing(): boolean {
    return this.#window.isShowing
  }

  /** Whether the form shows a feature's values, and with them any errors. */
  isShownOf(feature: Graphic): boolean {
    return !this.inspector.destroyed && this.isShowing && this.inspector._currentFeature === feature
  }

  /**
   * Creates a new inspector, unless the caller has provided one. In a layer where users can only add features, each
   * inspector lets them fill in only one.
   */
  fill(connect: (inspector: AttributeInspector) => Handle): void {
    const { layerInfos, datePackage, attributeInspector } = this.options
    const [width, height] = size
    this.#handle?.remove()
    this.inspector =
      attributeInspector ??
      new AttributeInspector({ layerInfos, hideNavButtons: this.hasPager, datePackage }, make('div'))
    if (!attributeInspector) {
      this.#window.setContent(this.inspector)
      this.inspector.domNode.before(this.#note)
      this.inspector.startup()
      this.#window.setTitle(jsapi.widgets.attributeInspector.NLS_title)
      this.#window.resize(width, height)
    }
    const { inspector } = this
    if (this.hasPager) this.#window._setPagerCallbacks!(inspector, inspector.next, inspector.previous)
    this.setPages([])
    this.#handle = handles(
      connect(inspector),
      new TypedValues(inspector),
      // Commit the last input, no matter how the window is closed.
      this.#window.on('hide', () => {
        inspector.commit()
        inspector.tellProblem()
        this.onLeft()
      }),
    )
  }

  /** Sets the features to page through. Page 1 is the first of them. */
  setPages(features: Graphic[]): void {
    this.#first = features[0]
    this.#offerPages(features.length)
  }

  #offerPages(count: number): void {
    const isOne = count < 2
    for (const name of ['_prevFeatureButton', '_nextFeatureButton'] as const)
      this.#window[name]?.classList.toggle('hidden', isOne)
    const name = this.inspector.domNode.querySelector<HTMLElement>('.atiLayerName')
    if (name) name.style.display = isOne ? 'none' : 'block'
  }

  /** Without `place`, the window stays where it is. */
  show(feature: Graphic, layer: FeatureLayer | null, place?: Point | null): void {
    const { inspector } = this
    if (inspector._currentFeature !== feature) inspector.showFeature(feature, layer)
    const { _selection: all, _numFeatures: total } = inspector
    // Page numbers start at the clicked feature, and wrap around after the last one.
    const start = Math.max(0, all.indexOf(this.#first!))
    const index = ((all.indexOf(feature) - start + total) % total) + 1
    const title = total > 1 ? substitute({ index, total }, jsapi.widgets.popup.NLS_pagingInfo) : layer?.name
    this.#offerPages(total)
    this.#window.setTitle(escapeHTML(title || jsapi.widgets.attributeInspector.NLS_title))
    this.#note.textContent = whyFixed(feature, layer, this.options.userIds)
    this.#note.hidden = !this.#note.textContent
    if (place) this.standAt(feature, place)
    this.onLeft()
  }

  /** Puts the window beside the feature, so that the user can see and reshape it, or at `place` if there is no room. */
  standAt(feature: Graphic, place: Point | ScreenPoint): void {
    const { map } = this.options
    const beside = spotBesideFeature(feature, map)
    const pixel = 'spatialReference' in place ? map.toScreen(place) : place
    if (beside) this.#window.show(map.toMap(beside.place), beside.anchor)
    else this.#window.show(place, map.getInfoWindowAnchor(pixel))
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
  onceHidden(act: () => void): Handle {
    return this.#window.once('hide', act)
  }

  destroy(): void {
    this.#handle?.remove()
    this.inspector.commit()
    this.hide()
    this.onLeft()
    this.inspector.destroy()
    if (this.hasPager) this.#window._setPagerCallbacks!()
    this.#window.clearFeatures?.()
  }
}

/** Why the user can't edit a feature. Empty if they can, or if the feature isn't saved yet. */
function whyFixed(
  feature: Graphic,
  layer: FeatureLayer | null,
  userIds: InspectorWindowOptions['userIds'],
): string {
  const { NLS_notTheirs, NLS_notAny } = jsapi.widgets.editor
  if (!layer?.isSelected(feature)) return ''
  if (!layer.getEditCapabilities().canUpdate) return NLS_notAny
  return layer.getEditCapabilities({ feature, userId: userIds[layer.id] }).canUpdate ? '' : NLS_notTheirs
}
