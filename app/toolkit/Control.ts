import Evented from './Evented'
import type Handle from './Handle'
import { listen } from './Handle'
import Loading from './Loading'
import { fillTemplate, toElement } from './template'

export interface ControlParts {
  /** Markup; the element with `data-attach-point="name"` becomes the control's member of that name. */
  template?: string
  /** What the template's `${...}` are filled from, always as text. */
  texts?: object
  /** Style classes of the root element, separated by blanks. */
  baseClass?: string
}

export type Place = 'last' | 'first' | 'before' | 'after' | 'replace' | 'only'

/**
 * A control has one life: made with its parts and, if it is to take the place of one, an element;
 * `startup` once it stands in the page, `resize` when its room changed, `destroy` at the end. What it owns
 * goes with it.
 *
 * A subclass passes its template to `super` and finds its elements in field initialisers:
 *
 *     private list = this.attached('list')
 */
// biome-ignore lint/suspicious/noExplicitAny: a control that declares no events takes any
export default class Control<Events extends object = Record<string, any>> extends Evented<Events> {
  domNode!: HTMLElement
  /** Where children go: the element attached as "containerNode", else the root. */
  containerNode!: HTMLElement
  declare baseClass?: string
  started = false
  destroyed = false

  #template = ''
  #attached = new Map<string, HTMLElement>()
  #owned = new Map<unknown, Handle>()
  /** Whose list this stands in; who goes first takes itself out of it. */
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

  /** Classes of ours say themselves what they call an element. */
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
   * A class that others have written may say its template and style class in plain fields, which are there only after
   * the constructor. Whoever makes such a control hands the template in next, or nothing where it has all of its own.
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
    // Controls that nobody hands a template may have it in a field, too.
    this.#addClasses(this.baseClass ?? '')
  }

  resize(): void {}

  /** Lets go of all that is owned, last come first gone, and leaves the page. Runs once. */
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

  /** The template's element of that name. */
  protected attached<T extends HTMLElement = HTMLElement>(name: string): T {
    const element = this.#attached.get(name)
    if (!element) throw new Error(`The template has no attach point "${name}".`)
    return element as T
  }

  /** Ties handles, controls and abort controllers to this control's life. */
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

  /** A DOM listener that goes with the control. */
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

  /** Acts once the elements are laid out, and whenever one of them has another size. */
  protected watchSize(action: () => void, ...elements: Element[]): void {
    const observer = new ResizeObserver(action)
    for (const element of elements) observer.observe(element)
    this.own({ remove: () => observer.disconnect() })
  }

  /**
   * Asks for something that takes time, and shows it once it is there:
   *
   *     this.load((signal) => portal.search(text, signal), (found) => this.list(found))
   *
   * The place says meanwhile that it is on its way, and afterwards what failed, with a way to try again. Of
   * two calls for one place the later counts, and none counts after `destroy`. Never rejects.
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

  /** Gives up what a place was to be filled with, without a word. */
  protected stopLoading(place: HTMLElement = this.containerNode): void {
    this.#loadings.get(place)?.end()
    this.#loadings.delete(place)
  }
}

const controls = new WeakMap<Element, Control>()

/** The control whose root element this is. */
export function controlOf(element: Element): Control | undefined {
  return controls.get(element)
}

/** The new root keeps the id, classes, style and place of the element that it replaces. */
function takeOver(root: HTMLElement, place: HTMLElement): void {
  if (place.id) root.id = place.id
  root.classList.add(...place.classList)
  if (place.style.cssText) root.style.cssText += place.style.cssText
  place.replaceWith(root)
}
