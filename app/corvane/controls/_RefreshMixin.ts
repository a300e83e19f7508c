import type Control from 'toolkit/Control'

// biome-ignore lint/suspicious/noExplicitAny: a mixin's constructor accepts whatever its base accepts
type ControlClass = abstract new (...args: any[]) => Control

/** Makes a list fire "refresh" when it gets new entries, and "grid-error" when it can't get them. */
export default function _RefreshMixin<Base extends ControlClass>(base: Base) {
  abstract class Refreshing extends base {
    /** Runs a function, or the list's method with this name. */
    async _trackError<T>(action: string | (() => T | PromiseLike<T>)): Promise<T> {
      try {
        const operation = typeof action === 'string' ? (this[action as keyof this] as () => T) : action
        const result = await operation.call(this)
        this.domNode.dispatchEvent(new CustomEvent('refresh', { bubbles: true, cancelable: true }))
        return result
      } catch (cause) {
        const error = Object.assign(typeof cause === 'string' ? new Error(cause) : (cause as Error), {
          grid: this,
        })
        const detail = { grid: this, error }
        const event = new CustomEvent('grid-error', { bubbles: true, cancelable: true, detail })
        if (this.domNode.dispatchEvent(event)) console.error(error)
        throw error
      }
    }
  }
  return Refreshing
}
