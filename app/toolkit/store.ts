/** Values that the browser keeps for all pages of this origin, each as JSON under its key. */
const store = {
  /** Nothing for a key that isn't there, or that somebody else has filled with something else. */
  get<T>(key: string): T | undefined {
    try {
      return JSON.parse(localStorage.getItem(key) ?? 'null') ?? undefined
    } catch {
      return undefined
    }
  },

  /** Fails where the browser keeps nothing, or no more. */
  set(key: string, value: unknown): void {
    localStorage.setItem(key, JSON.stringify(value))
  },

  remove(key: string): void {
    localStorage.removeItem(key)
  },

  /** Nothing where the browser keeps nothing. */
  getAll(): { key: string; value: unknown }[] {
    try {
      return Object.keys(localStorage).map((key) => ({ key, value: store.get(key) }))
    } catch {
      return []
    }
  },
}
export default store
