/** What a subscription, a listener or anything else that must be let go of again hands back. */
export default interface Handle {
  remove(): void
}

/** One handle for several. */
export function handles(...list: Handle[]): Handle {
  return {
    remove() {
      for (const handle of list.splice(0)) handle.remove()
    },
  }
}

/** A DOM listener as a handle. */
export function listen<K extends keyof HTMLElementEventMap>(
  target: EventTarget,
  type: K | (string & {}),
  listener: (event: HTMLElementEventMap[K]) => void,
  options?: AddEventListenerOptions,
): Handle {
  target.addEventListener(type, listener as EventListener, options)
  return { remove: () => target.removeEventListener(type, listener as EventListener, options) }
}
