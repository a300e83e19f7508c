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

export type Position = 'last' | 'first' | 'before' | 'after' | 'replace' | 'only'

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
  #requests = new Map<HTMLElement, { end(): void }>()

  constructor(
    { template = '<div></div>', texts = {}, baseClass = '' }: ControlParts = {},
    node?: HTMLElement | string | null,
  ) {
    super()
    this.#render(template, texts)
    this.#addClasses(baseClass)
    const target = typeof node === 'string' ? document.getElementById(node) : node
    if (target) replaceElement(this.domNode, target)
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
    this.#assignAttachPoints()
    this.containerNode = this.#attached.get('containerNode') ?? this.domNode
    controls.set(this.domNode, this)
  }

  /** Sets a property for each attached element, unless the class has set its own. */
  #assignAttachPoints(): void {
    for (const [name, element] of this.#attached) {
      const property = Object.getOwnPropertyDescriptor(this, name)
      if (property ? property.value === undefined : !(name in this)) Object.assign(this, { [name]: element })
    }
  }

  #addClasses(names: string): void {
    this.domNode.classList.add(...names.split(/\s+/).filter(Boolean))
  }

  /**
   * Classes from outside may define their template and CSS class in plain fields, which are only set after this
   * constructor. So whoever creates such a control calls this afterwards, with the template if it is in a field.
   */
  applyTemplate(template = this.#template): void {
    if (template !== this.#template) {
      const oldRoot = this.domNode
      this.#render(template, this)
      replaceElement(this.domNode, oldRoot)
    }
    this.#assignAttachPoints()
    this.#addClasses(this.baseClass ?? '')
  }

  startup(): void {
    this.started = true
    // Controls that don't use `applyTemplate` may have this field, too.
    this.#addClasses(this.baseClass ?? '')
  }

  resize(): void {}

  /** Cleans up everything that the control owns, in reverse order, and removes it from the page. Runs only once. */
  destroy(): void {
    if (this.destroyed) return
    this.destroyed = true
    if (this.#owner) this.#owner.#owned.delete(this)
    for (const loading of this.#requests.values()) loading.end()
    const owned = [...this.#owned.values()].reverse()
    this.#owned.clear()
    for (const handle of owned) {
      try {
        handle.remove()
      } catch (error) {
        console.error('A control could not clean up something that it owned.', error)
      }
    }
    controls.delete(this.domNode)
    this.domNode.remove()
  }

  placeAt(target: HTMLElement | string | Control, position: Position = 'last'): this {
    const element =
      typeof target === 'string'
        ? document.getElementById(target)
        : target instanceof Control
          ? target.containerNode
          : target
    if (!element) throw new Error(`There is no element "${target}" to place a control at.`)
    if (position === 'only') element.replaceChildren(this.domNode)
    else if (position === 'replace') element.replaceWith(this.domNode)
    else
      element[({ last: 'append', first: 'prepend', before: 'before', after: 'after' } as const)[position]](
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
  own<T extends Handle | { destroy(): void } | AbortController>(resource: T): T {
    const handle: Handle =
      resource instanceof AbortController
        ? { remove: () => resource.abort() }
        : 'destroy' in resource
          ? { remove: () => resource.destroy() }
          : (resource as Handle)
    if (this.destroyed) handle.remove()
    else this.#owned.set(resource, handle)
    if (resource instanceof Control) resource.#owner = this
    return resource
  }

  /** Adds a DOM listener that is removed with the control. */
  protected listen<K extends keyof HTMLElementEventMap>(
    target: EventTarget,
    type: K | (string & {}),
    listener: (event: HTMLElementEventMap[K]) => void,
    options?: AddEventListenerOptions,
  ): Handle {
    const subscription = listen(target, type, listener, options)
    const handle = {
      remove: () => {
        subscription.remove()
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
   * Meanwhile, `container` shows that it is loading. If the request fails, it shows the error and a button to try
   * again. A later call for the same container replaces the earlier one, and `destroy` cancels all. Never rejects.
   */
  protected load<T>(
    request: (signal: AbortSignal) => T | Promise<T>,
    show: (result: T) => void,
    container: HTMLElement = this.containerNode,
  ): Promise<void> {
    this.#requests.get(container)?.end()
    if (this.destroyed) return Promise.resolve()
    const loading = new Loading(container, request, show)
    this.#requests.set(container, loading)
    return loading.run().then(() => {
      if (loading.isLoaded && this.#requests.get(container) === loading) this.#requests.delete(container)
    })
  }

  /** Cancels a request that `load` has sent for `container`, and removes its loading or error message. */
  protected stopLoading(container: HTMLElement = this.containerNode): void {
    this.#requests.get(container)?.end()
    this.#requests.delete(container)
  }
}

const controls = new WeakMap<Element, Control>()

/** The control with this root element. */
export function controlOf(element: Element): Control | undefined {
  return controls.get(element)
}

/** The new root takes over the ID, classes, styles, and position of the element that it replaces. */
function replaceElement(root: HTMLElement, replaced: HTMLElement): void {
  if (replaced.id) root.id = replaced.id
  root.classList.add(...replaced.classList)
  if (replaced.style.cssText) root.style.cssText += replaced.style.cssText
  replaced.replaceWith(root)
}
