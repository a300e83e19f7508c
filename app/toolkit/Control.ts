import Evented from './Evented'
import type Handle from './Handle'
import { listen } from './Handle'
import Loading from './Loading'
import { fillTemplate, toElement } from './template'

export interface ControlParts {
  /** Markup. An element with `data-attach-point="name"` becomes the control's property `name`. */
  template?: string
  /** Values for the template's `${...}`, always inserted as text. */
  texts?: object
  /** CSS classes of the root element, separated by spaces. */
  baseClass?: string
}

export type Place = 'last' | 'first' | 'before' | 'after' | 'replace' | 'only'

/**
 * The constructor builds the control, and replaces `node` if there is one. `startup` runs once the control is in the
 * page, `resize` when its available space has changed, and `destroy` at the end, along with everything that it owns.
 * Subclasses pass their template to `super`, and get its elements in field initializers:
 * `private list = this.attached('list')`
 */
// biome-ignore lint/suspicious/noExplicitAny: a control that declares no events takes any
export default class Control<Events extends object = Record<string, any>> extends Evented<Events> {
  domNode!: HTMLElement
  /** Where children are added: the element attached as "containerNode", or else the root. */
  containerNode!: HTMLElement
  declare baseClass?: string
  started = false
  destroyed = false

  #template = ''
  #attached = new Map<string, HTMLElement>()
  #owned = new Map<unknown, Handle>()
  /** The control that owns this one. `destroy` removes this one from its list. */
  #owner: Control | undefined
  #loadings = new Map<HTMLElement, { end(): void }>()

  constructor(
    { template = '<div></div>', texts = {}, baseClass = '' }: ControlParts = {},
    node?: HTMLElement | string | null,
  ) {
    super()
    this.#render(template, texts)
    this.#addClasses(baseClass)
    const place = typeof node === 'string' ? document.getElementById(node) : node
    if (place) takeOver(this.domNode, place)
  }

  #render(template: string, texts: object): void {
    this.#template = template
    this.domNode = toElement(fillTemplate(template, texts))
    this.#attached.clear()
    for (const element of [
      this.domNode,
      ...this.domNode.querySelectorAll<HTMLElement>('[data-attach-point]'),
    ]) {
      for (const name of element.dataset['attachPoint']?.split(/[\s,]+/) ?? [])
        this.#attached.set(name, element)
    }
    this.#nameAttached()
    this.containerNode = this.#attached.get('containerNode') ?? this.domNode
    controls.set(this.domNode, this)
  }

  /** Sets a property for each attached element, unless the class has set its own. */
  #nameAttached(): void {
    for (const [name, element] of this.#attached) {
      const field = Object.getOwnPropertyDescriptor(this, name)
      if (field ? field.value === undefined : !(name in this)) Object.assign(this, { [name]: element })
    }
  }

  #addClasses(names: string): void {
    this.domNode.classList.add(...names.split(/\s+/).filter(Boolean))
  }

  /**
   * Classes from outside may define their template and CSS class in plain fields, which are only set after this
   * constructor. So whoever creates such a control calls this afterwards, with the template if it is in a field.
   */
  takeTemplate(template = this.#template): void {
    if (template !== this.#template) {
      const former = this.domNode
      this.#render(template, this)
      takeOver(this.domNode, former)
    }
    this.#nameAttached()
    this.#addClasses(this.baseClass ?? '')
  }

  startup(): void {
    this.started = true
    // Controls that don't use `takeTemplate` may have this field, too.
    this.#addClasses(this.baseClass ?? '')
  }

  resize(): void {}

  /** Cleans up everything that the control owns, in reverse order, and removes it from the page. Runs only once. */
  destroy(): void {
    if (this.destroyed) return
    this.destroyed = true
    if (this.#owner) this.#owner.#owned.delete(this)
    for (const loading of this.#loadings.values()) loading.end()
    const owned = [...this.#owned.values()].reverse()
    this.#owned.clear()
    for (const handle of owned) {
      try {
        handle.remove()
      } catch (error) {
        console.error('Something that a control owned would not go.', error)
      }
    }
    controls.delete(this.domNode)
    this.domNode.remove()
  }

  placeAt(target: HTMLElement | string | Control, place: Place = 'last'): this {
    const element =
      typeof target === 'string'
        ? document.getElementById(target)
        : target instanceof Control
          ? target.containerNode
          : target
    if (!element) throw new Error(`There is no element "${target}" to place a control at.`)
    if (place === 'only') element.replaceChildren(this.domNode)
    else if (place === 'replace') element.replaceWith(this.domNode)
    else
      element[({ last: 'append', first: 'prepend', before: 'before', after: 'after' } as const)[place]](
        this.domNode,
      )
    return this
  }

  /** The template's element with this attach point. */
  protected attached<T extends HTMLElement = HTMLElement>(name: string): T {
    const element = this.#attached.get(name)
    if (!element) throw new Error(`The template has no attach point "${name}".`)
    return element as T
  }

  /** Cleans up a handle, control, or abort controller when this control is destroyed. */
  own<T extends Handle | { destroy(): void } | AbortController>(thing: T): T {
    const handle: Handle =
      thing instanceof AbortController
        ? { remove: () => thing.abort() }
        : 'destroy' in thing
          ? { remove: () => thing.destroy() }
          : (thing as Handle)
    if (this.destroyed) handle.remove()
    else this.#owned.set(thing, handle)
    if (thing instanceof Control) thing.#owner = this
    return thing
  }

  /** Adds a DOM listener that is removed with the control. */
  protected listen<K extends keyof HTMLElementEventMap>(
    target: EventTarget,
    type: K | (string & {}),
    listener: (event: HTMLElementEventMap[K]) => void,
    options?: AddEventListenerOptions,
  ): Handle {
    const heard = listen(target, type, listener, options)
    const handle = {
      remove: () => {
        heard.remove()
        this.#owned.delete(handle)
      },
    }
    return this.own(handle)
  }

  /** Calls `action` after the first layout, and whenever one of the elements is resized. */
  protected watchSize(action: () => void, ...elements: Element[]): void {
    const observer = new ResizeObserver(action)
    for (const element of elements) observer.observe(element)
    this.own({ remove: () => observer.disconnect() })
  }

  /**
   * Sends a request, and shows the result when it arrives:
   * `this.load((signal) => portal.search(text, signal), (found) => this.list(found))`
   * Meanwhile, `place` shows that it is loading. If the request fails, it shows the error and a button to try again. A
   * later call for the same place replaces the earlier one, and `destroy` cancels all. Never rejects.
   */
  protected load<T>(
    ask: (signal: AbortSignal) => T | Promise<T>,
    show: (answer: T) => void,
    place: HTMLElement = this.containerNode,
  ): Promise<void> {
    this.#loadings.get(place)?.end()
    if (this.destroyed) return Promise.resolve()
    const loading = new Loading(place, ask, show)
    this.#loadings.set(place, loading)
    return loading.run().then(() => {
      if (loading.isOver && this.#loadings.get(place) === loading) this.#loadings.delete(place)
    })
  }

  /** Cancels a request that `load` has sent for `place`, and removes its loading or error message. */
  protected stopLoading(place: HTMLElement = this.containerNode): void {
    this.#loadings.get(place)?.end()
    this.#loadings.delete(place)
  }
}

const controls = new WeakMap<Element, Control>()

/** The control with this root element. */
export function controlOf(element: Element): Control | undefined {
  return controls.get(element)
}

/** The new root takes over the ID, classes, styles, and position of the element that it replaces. */
function takeOver(root: HTMLElement, place: HTMLElement): void {
  if (place.id) root.id = place.id
  root.classList.add(...place.classList)
  if (place.style.cssText) root.style.cssText += place.style.cssText
  place.replaceWith(root)
}
