/** A version of a configuration's form, with the way there from the version before it. */
export interface Version<T = Record<string, unknown>> {
  version: string
  description?: string
  upgrader?: (config: T) => T
  /** False marks a version that older configurations can't be taken across. */
  compatible?: boolean
}

/** Brings stored configurations up to the version that runs now, one step after the other. */
export default class BaseVersionManager<T = Record<string, unknown>> {
  /** Oldest first. Names are compared as whole texts, never as numbers. */
  versions: Version<T>[] = []

  fixVersion(version: unknown): string | null {
    return version ? (version as string) : null
  }

  /** -1 stands before the first version; a version that isn't known counts as the newest. */
  getVersionIndex(version: unknown): number {
    const fixed = this.fixVersion(version)
    if (fixed === null) return -1
    const index = this.versions.findLastIndex((entry) => entry.version === fixed)
    return index >= 0 ? index : this.versions.length - 1
  }

  /**
   * The version of a configuration that names none: whoever writes one by hand doesn't. A manager that can tell by
   * its members spares a new one the steps that old ones need; null stands before the first version.
   */
  versionOf(_config: T): string | null {
    return null
  }

  upgrade(config: T, oldVersion: unknown, newVersion: unknown): T {
    const from = this.getVersionIndex(oldVersion)
    const to = this.getVersionIndex(newVersion)
    if (from > to) throw new Error('New version should higher than old version.')
    return this.versions
      .slice(from + 1, to + 1)
      .reduce((current, entry) => (entry.upgrader ? entry.upgrader(current) : current), config)
  }
}
