/** Returned by subscriptions, listeners, and everything else that has to be cleaned up. */
export default interface Handle {
  remove(): void
}

/** Combines several handles. */
export function handles(...list: Handle[]): Handle {
  return {
    remove() {
      for (const handle of list.splice(0)) handle.remove()
    },
  }
}

/** Adds a DOM listener, which the handle removes. */
export function listen<K extends keyof HTMLElementEventMap>(
  target: EventTarget,
  type: K | (string & {}),
  listener: (event: HTMLElementEventMap[K]) => void,
  options?: AddEventListenerOptions,
): Handle {
  target.addEventListener(type, listener as EventListener, options)
  return { remove: () => target.removeEventListener(type, listener as EventListener, options) }
}
