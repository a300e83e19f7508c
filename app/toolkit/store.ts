/** Values in the browser's local storage, as JSON. All pages of this origin share them. */
const store = {
  /** Undefined if the key doesn't exist, or if its value isn't JSON. */
  get<T>(key: string): T | undefined {
    try {
      return JSON.parse(localStorage.getItem(key) ?? 'null') ?? undefined
    } catch {
      return undefined
    }
  },

  /** Throws if the browser blocks storage, or if it is full. */
  set(key: string, value: unknown): void {
    localStorage.setItem(key, JSON.stringify(value))
  },

  remove(key: string): void {
    localStorage.removeItem(key)
  },

  /** Empty if the browser blocks storage. */
  getAll(): { key: string; value: unknown }[] {
    try {
      return Object.keys(localStorage).map((key) => ({ key, value: store.get(key) }))
    } catch {
      return []
    }
  },
}
export default store
