/*
 * Clips map layers to one side of a draggable bar or to the inside of a lens, so that what lies
 * below them shows elsewhere. Startup turns IDs into layers, and initialize waits for them to load
 * before it connects the handle and the map. Drags, arrow keys, map movements and changed settings
 * then lead to swipe, which reads the handle's place from the page, computes one box and sets it
 * on the layers. The position is stored in the handle's inline style, where an empty left means
 * that it hasn't been placed yet.
 */
import '../css/LayerSwipe.css'
import { after } from 'toolkit/aspect'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import Mover from 'toolkit/Mover'
import Rect from '../geometry/Rect'
import type Layer from '../layers/layer'
import whenLoaded from '../layers/whenLoaded'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import _MapControl from './_MapControl'
import getArrowStep from './getArrowStep'
import { getClipBox, getInitialPosition, type SwipeKind, toSwipeKind } from './layerSwipe/positions'

export interface LayerSwipeOptions {
  map?: CorvaneMap | null
  /** The map's layers to clip, or their IDs. */
  layers?: (Layer | string)[]
  theme?: string
  enabled?: boolean
  /** "vertical" or "horizontal" for a bar, or "scope" for a lens. */
  type?: SwipeKind | (string & {})
  /** Whether the layers show on the other side of the bar. */
  invertPlacement?: boolean
  /** The width of the lens's frame in pixels. */
  clip?: number
  /** The handle's initial position. */
  top?: number
  left?: number
}

/** For graphics layers `right` and `bottom` are a width and a height. */
export interface SwipedLayer {
  layer: Layer
  left: number
  right: number
  top: number
  bottom: number
}

interface Events {
  load: object
  swipe: { layers: SwipedLayer[] }
}

const template = `
<div>
  <div role="slider" tabindex="0" aria-label="\${title}" data-attach-point="handle">
    <div class="handleContainer"><div class="handle"></div></div>
  </div>
</div>`

/** Reveals what is below layers by showing them only on one side of a bar, or only inside a lens. */
export default class LayerSwipe extends _MapControl<Events> {
  override readonly declaredClass = 'corvane.controls.LayerSwipe'
  /**
   * Empty until startup has looked up the IDs.
   */
  layers: Layer[] = []
  clip: number
  top: number | undefined
  left: number | undefined
  #layersOrIds: (Layer | string)[]
  #enabled: boolean
  #type: string
  #invertPlacement: boolean
  #handle = this.attached('handle')
  /**
   * Null while the control is disabled, so that map movements don't clip the layers again.
   */
  #mapListeners: Handle | null = null
  /** Whether the last press moved the lens, and therefore isn't a click. */
  #wasMoved = false
  /**
   * Once true, a change in the handle's size no longer sends it back to the start. Setting another
   * type clears it.
   */
  #isMovedByUser = false

  constructor(options: LayerSwipeOptions = {}, node?: HTMLElement | string | null) {
    const { map, theme = 'LayerSwipe' } = options
    // Created invisible. #applyEnabled reveals it after the layers have settled.
    super({ template, texts: jsapi.widgets.layerSwipe }, { map, theme, visible: false }, node)
    this.#layersOrIds = options.layers ?? []
    this.#enabled = options.enabled ?? true
    this.#type = options.type ?? 'vertical'
    this.#invertPlacement = options.invertPlacement ?? false
    this.clip = options.clip ?? 9
    this.top = options.top
    this.left = options.left
    this.#updateHandle()
    // Gives the style sheet the same frame width that the clip box is computed with.
    this.domNode.style.setProperty('--clip', `${this.clip}px`)
  }

  get enabled(): boolean {
    return this.#enabled
  }

  set enabled(enabled: boolean) {
    this.#enabled = enabled
    // Before loading, the value is only remembered, and initialize applies it.
    if (this.loaded) this.#applyEnabled()
  }

  get type(): string {
    return this.#type
  }

  set type(type: string) {
    this.#type = type
    // The new class can change the handle's size, so it has to be set before the position is
    // computed from that size.
    this.#updateHandle()
    this.#isMovedByUser = false
    this.#resetPosition()
  }

  get invertPlacement(): boolean {
    return this.#invertPlacement
  }

  set invertPlacement(invertPlacement: boolean) {
    this.#invertPlacement = invertPlacement
    this.swipe()
  }

  /**
   * Both numbers are NaN until the handle has been placed, because the inline style is still
   * empty.
   */
  get handlePosition(): { left: number; top: number } {
    const { left, top } = this.#handle.style
    return { left: Number.parseFloat(left), top: Number.parseFloat(top) }
  }

  enable(): void {
    this.enabled = true
  }

  disable(): void {
    this.enabled = false
  }

  override startup(): void {
    const { map } = this
    if (map) {
      this.layers = this.#layersOrIds.flatMap((layerOrId) => {
        const layer = typeof layerOrId === 'string' ? map.getLayer(layerOrId) : layerOrId
        if (!layer) console.error('LayerSwipe::Could not get layer by ID')
        // An empty array adds nothing to the result of flatMap, so an unknown ID is left out and
        // the other layers remain.
        return layer ?? []
      })
      if (!this.layers.length) {
        console.error('LayerSwipe::layer required')
        this.destroy()
        return
      }
    }
    super.startup()
  }

  /** Layers that fail to load don't prevent the others from being swiped. */
  protected override async initialize(): Promise<void> {
    const results = await Promise.allSettled(this.layers.map((layer) => whenLoaded(layer)))
    // The control or its map may have been destroyed while the layers were loading.
    if (this.destroyed || this.map!.destroyed) return
    for (const result of results)
      if (result.status === 'rejected') console.error(`LayerSwipe::${(result.reason as Error).message}`)
    // Reports loaded layers that aren't on this map. They stay in the list, but swipe passes over
    // them.
    if (this.layers.some((layer) => layer.loaded && !this.#isOnMap(layer)))
      console.error('LayerSwipe::Invalid layer type')
    this.#addHandleListeners()
    this.#applyEnabled()
    super.initialize()
    // Calls to swipe do nothing until the control is loaded, so the clip is applied again after
    // the base class has done its part.
    this.swipe()
    // The style sheet may load late, and change the handle's size.
    this.watchSize(() => this.#isMovedByUser || this.#resetPosition(), this.#handle)
  }

  /** Clips all layers according to the handle's position. */
  swipe(): void {
    const map = this.map!
    if (!this.loaded || !this.#enabled || this.destroyed) return
    const { offsetLeft: left, offsetTop: top, offsetWidth: width, offsetHeight: height } = this.#handle
    const { x, y, ...size } = getClipBox(this.#kind, { left, top, width, height }, map, this)
    const layers = this.layers
      .filter((layer) => this.#isOnMap(layer))
      .map((layer) => {
        layer.setClip(new Rect(x, y, size.width, size.height))
        // Makes right and bottom a width and a height for graphics layers. A box from 250 to 800
        // gives a right of 800 for a tiled layer and 550 for a graphics layer.
        const origin = layer.isGraphicsLayer ? { x: 0, y: 0 } : { x, y }
        return { layer, left: x, right: origin.x + size.width, top: y, bottom: origin.y + size.height }
      })
    this.#updateAriaValue()
    this.emit('swipe', { layers })
  }

  override destroy(): void {
    this.#mapListeners?.remove()
    // The layers outlive the control, so their clips are removed. Before loading, none have been
    // set.
    if (this.loaded) this.#unclip()
    super.destroy()
  }

  get #kind(): SwipeKind {
    return toSwipeKind(this.#type)
  }

  #isOnMap(layer: Layer): boolean {
    return layer.getMap() === this.map
  }

  #updateHandle(): void {
    this.#handle.className = this.#kind
    // ARIA means the direction in which a slider moves, and a horizontal bar moves up and down.
    this.#handle.ariaOrientation = this.#kind === 'horizontal' ? 'vertical' : 'horizontal'
  }

  #applyEnabled(): void {
    // Enabling twice in a row must not leave a second set of listeners on the map.
    this.#mapListeners?.remove()
    this.#mapListeners = null
    // Has to come before #fitToMap, which measures the handle: an element that isn't displayed has
    // no size.
    this.visible = this.#enabled
    if (!this.#enabled) {
      this.#unclip()
      return
    }
    const map = this.map!
    const swipe = () => this.swipe()
    this.#mapListeners = handles(
      map.on('resize', () => this.#fitToMap()),
      after(map, 'coverChanged', () => this.#positionGrip()),
      ...(['pan', 'pan-end', 'update-start', 'update-end'] as const).map((type) => map.on(type, swipe)),
    )
    this.#fitToMap()
  }

  #unclip(): void {
    for (const layer of this.layers) layer.setClip(null)
  }

  #resetPosition(): void {
    // Marks the handle as not placed. If the control isn't loaded or is disabled, the next
    // #fitToMap still finds the mark and places it.
    this.#handle.style.left = ''
    if (this.loaded && this.#enabled) this.#fitToMap()
  }

  /** Returns the handle to its initial position if it would be outside the map. */
  #fitToMap(): void {
    const { width, height } = this.map!
    const { offsetLeft: left, offsetTop: top } = this.#handle
    const isPlaced = !!this.#handle.style.left
    // A bar at 590 goes back to the start when the map shrinks to 400 pixels, while one at 350
    // stays where it is.
    if (!isPlaced || left < 0 || top < 0 || left > width || top > height) this.#moveToStart()
    this.#positionGrip()
    this.swipe()
  }

  /** Centers the bar's grip in the part of the bar that no panel covers. */
  #positionGrip(): void {
    const { width, height, visibleBox: visible } = this.map!
    // The map gives the visible part as a box, but padding needs the distances from the far edges.
    // With a width of 800 and a visible part that starts at 100 and is 600 wide, 100 remain on the
    // right.
    const right = width - visible.left - visible.width
    const bottom = height - visible.top - visible.height
    const padding = {
      vertical: `${visible.top}px 0 ${bottom}px`,
      horizontal: `0 ${right}px 0 ${visible.left}px`,
      scope: '',
    }
    const container = this.#handle.firstElementChild as HTMLElement
    container.style.padding = padding[this.#kind]
  }

  #moveToStart(): void {
    const { offsetWidth: width, offsetHeight: height } = this.#handle
    this.#moveTo(getInitialPosition(this.#kind, { width, height }, this.map!, this))
  }

  #moveTo({ left, top }: { left: number; top: number }): void {
    // Setting left also marks the handle as placed. The layers aren't clipped here, so callers
    // follow up with swipe.
    Object.assign(this.#handle.style, { left: `${Math.round(left)}px`, top: `${Math.round(top)}px` })
  }

  #addHandleListeners(): void {
    const handle = this.#handle
    const map = this.map!
    const mover = new Mover(handle, {
      within: () => {
        const { left: l, top: t, width: w, height: h } = map.root.getBoundingClientRect()
        return { l, t, w, h }
      },
    })
    this.own(mover)
    mover.on('move', () => {
      // The first flag lasts until the next press, the second until the type changes.
      this.#wasMoved = this.#isMovedByUser = true
      this.swipe()
    })
    // The capture phase clears the flag ahead of the bubbling listeners for the same press, so a
    // move that follows can set it again.
    this.listen(handle, 'pointerdown', () => (this.#wasMoved = false), { capture: true })
    this.listen(handle, 'keydown', (event) => this.#handleKey(event))
    // The wheel zooms the map even when the pointer is on the handle.
    this.listen(handle, 'wheel', (event) => {
      event.preventDefault()
      // An event that is still being dispatched can't be dispatched again, so a copy with the same
      // properties is sent.
      map.engineMap.getTargetElement()!.dispatchEvent(new WheelEvent(event.type, event))
    })
    this.listen(handle, 'click', (event) => this.#forwardClick(event as PointerEvent))
  }

  #handleKey(event: KeyboardEvent): void {
    const step = getArrowStep(event, 10)
    if (!step) return
    const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = this.#handle
    const { width, height } = this.map!
    this.#isMovedByUser = true
    // Keeps the whole handle inside the map. For a lens of 100 pixels on a map of 800, a step from
    // 695 to the right would lead to 705 and ends at 700.
    this.#moveTo({
      left: Math.max(0, Math.min(width - offsetWidth, offsetLeft + step.x)),
      top: Math.max(0, Math.min(height - offsetHeight, offsetTop + step.y)),
    })
    this.swipe()
  }

  /** Passes clicks on the lens to the map. */
  #forwardClick(event: PointerEvent): void {
    // A drag can end with a click event too, and that one must not reach the map. Clicks on a bar
    // aren't passed on either.
    if (this.#kind !== 'scope' || this.#wasMoved) return
    try {
      this.map!.navigationManager.click(event)
    } catch (error) {
      console.error(`LayerSwipe::scope ${event.detail > 1 ? 'dblclick' : 'click'} error`, error)
    }
  }

  #updateAriaValue(): void {
    const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = this.#handle
    const { width, height } = this.map!
    // The share of the way that the handle can travel: a lens of 100 pixels at 350 on a map of 800
    // gives 350 / 700, or 50. For a lens just the horizontal position counts.
    const fraction =
      this.#kind === 'horizontal' ? offsetTop / (height - offsetHeight) : offsetLeft / (width - offsetWidth)
    // If the handle fills the map and sits at 0, the division gives NaN, which is reported as 0.
    this.#handle.ariaValueNow = String(Math.round(100 * fraction) || 0)
  }
}
