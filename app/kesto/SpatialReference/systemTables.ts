import unitUtils from './unitUtils'
import { createWkidUtils, type NamedSystems } from './wkids'

interface Transformations {
  tfWkids: number[]
  labels: string[]
}

/** Reads facts about a system from a table. `index` is the system's position in the table's arrays. */
export interface Facts<Systems> {
  unit(systems: Systems, index: number): string
  isProjected(systems: Systems, index: number): boolean
  /** The index of a projected system's geographic system, or -1 if it isn't in the table. */
  geographicIndex(systems: Systems, index: number): number
  /** The name or well-known text of a projected system's geographic system. For a geographic system, its own. */
  base(systems: Systems, index: number): string | undefined
}

/**
 * Functions for coordinate systems and datum transformations by ID. Calling this starts loading both tables. Until
 * `loadResource` has resolved, only the web Mercator test and the units work, and everything else returns undefined.
 */
export function createSRUtils<Systems extends NamedSystems>(
  systemsFile: Promise<{ default: Systems }>,
  facts: Facts<Systems>,
) {
  const files = Promise.all([systemsFile, import('./transform.json')])
  // `loadResource` reports the error.
  files.catch(() => undefined)
  let systems: Systems | undefined
  let transformations: Transformations | undefined

  /** Reads a fact about a system, or returns undefined if the system isn't in the table. */
  function readFact<T>(wkid: number, fact: (systems: Systems, index: number) => T): T | undefined {
    const index = systems?.wkids.indexOf(wkid) ?? -1
    return systems && index >= 0 ? fact(systems, index) : undefined
  }

  const utils = {
    ...unitUtils,
    ...createWkidUtils(() => systems),

    async loadResource(): Promise<void> {
      try {
        const [loaded, { default: transformationTable }] = await files
        systems = loaded.default
        transformations = transformationTable
      } catch (error) {
        console.error(error)
        throw error
      }
    },

    indexOfTfWkid: (wkid: number): number | undefined => transformations?.tfWkids.indexOf(wkid),
    isValidTfWkid: (wkid: number): boolean | undefined => transformations?.tfWkids.includes(wkid),
    getTransformationLabel(wkid: number): string | undefined {
      return transformations && (transformations.labels[transformations.tfWkids.indexOf(wkid)] ?? '')
    },

    getCSUnit: (wkid: number): string | undefined => readFact(wkid, facts.unit),

    getAllCSUnits(): string[] | undefined {
      const table = systems
      return table && [...new Set(table.wkids.map((_, index) => facts.unit(table, index)))]
    },

    isProjectedCS(wkid: number): boolean | undefined {
      return systems && (readFact(wkid, facts.isProjected) ?? false)
    },

    isGeographicCS(wkid: number): boolean | undefined {
      return systems && readFact(wkid, facts.isProjected) === false
    },

    /** The geographic system that a projected one is based on. */
    getGeoCSByProj(wkid: number): number | undefined {
      return readFact(wkid, (table, index) =>
        facts.isProjected(table, index) ? table.wkids[facts.geographicIndex(table, index)] : undefined,
      )
    },

    getSpheroidStr(wkid: number): string | null | undefined {
      return systems && (readFact(wkid, facts.base) ?? null)
    },

    isSameSpheroid(wkid: number, other: number): boolean | undefined {
      if (!systems) return
      const base = utils.getSpheroidStr(wkid)
      return !!base && base === utils.getSpheroidStr(other)
    },

    /** Reads a system's entry in one of the arrays. */
    readFact,
  }
  return utils
}
