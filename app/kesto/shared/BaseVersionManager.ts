/** A version of a configuration's format, with the function that upgrades to it from the previous version. */
export interface Version<T = Record<string, unknown>> {
  version: string
  description?: string
  upgrader?: (config: T) => T
  /** False if older configurations can't be upgraded to or beyond this version. */
  compatible?: boolean
}

/** Upgrades stored configurations to the current version, one step after the other. */
export default class BaseVersionManager<T = Record<string, unknown>> {
  /** Oldest first. Versions are compared as strings, never as numbers. */
  versions: Version<T>[] = []

  fixVersion(version: unknown): string | null {
    return version ? (version as string) : null
  }

  /** Returns -1, which is before the first version, if there is none. An unknown version counts as the newest. */
  getVersionIndex(version: unknown): number {
    const fixed = this.fixVersion(version)
    if (fixed === null) return -1
    const index = this.versions.findLastIndex((entry) => entry.version === fixed)
    return index >= 0 ? index : this.versions.length - 1
  }

  /**
   * The version of a configuration that doesn't specify one, such as one written by hand. Managers that can tell the
   * version from its properties can skip upgrades for old ones. Null is before the first version.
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
