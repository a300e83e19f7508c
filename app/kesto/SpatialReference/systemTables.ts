import unitUtils from './unitUtils'
import { type NamedSystems, systemsByName } from './wkids'

interface Transformations {
  tfWkids: number[]
  labels: string[]
}

/** What a table of systems must tell of the one at a place in its lists. */
export interface Facts<Systems> {
  unit(systems: Systems, index: number): string
  isProjected(systems: Systems, index: number): boolean
  /** The place of a projected system's geographic one, -1 when it isn't listed. */
  geographicIndex(systems: Systems, index: number): number
  /** Names the geographic system that it is or stands on. */
  base(systems: Systems, index: number): string | undefined
}

/**
 * Coordinate systems and datum transformations by their ids. Both tables are on their way once this is called; all
 * but the web Mercator test and the units answer nothing until `loadResource` has brought them.
 */
export function systemTables<Systems extends NamedSystems>(
  systemsFile: Promise<{ default: Systems }>,
  facts: Facts<Systems>,
) {
  const files = Promise.all([systemsFile, import('./transform.json')])
  // Whoever needs the tables hears of a failure when asking for them.
  files.catch(() => undefined)
  let systems: Systems | undefined
  let transformations: Transformations | undefined

  /** Answers from the lists, for a system that is in them. */
  function tell<T>(wkid: number, fact: (systems: Systems, index: number) => T): T | undefined {
    const index = systems?.wkids.indexOf(wkid) ?? -1
    return systems && index >= 0 ? fact(systems, index) : undefined
  }

  const tables = {
    ...unitUtils,
    ...systemsByName(() => systems),

    async loadResource(): Promise<void> {
      try {
        const [loaded, { default: list }] = await files
        systems = loaded.default
        transformations = list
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

    getCSUnit: (wkid: number): string | undefined => tell(wkid, facts.unit),

    getAllCSUnits(): string[] | undefined {
      const all = systems
      return all && [...new Set(all.wkids.map((_, index) => facts.unit(all, index)))]
    },

    isProjectedCS(wkid: number): boolean | undefined {
      return systems && (tell(wkid, facts.isProjected) ?? false)
    },

    isGeographicCS(wkid: number): boolean | undefined {
      return systems && tell(wkid, facts.isProjected) === false
    },

    /** The geographic system that a projected one stands on. */
    getGeoCSByProj(wkid: number): number | undefined {
      return tell(wkid, (all, index) =>
        facts.isProjected(all, index) ? all.wkids[facts.geographicIndex(all, index)] : undefined,
      )
    },

    getSpheroidStr(wkid: number): string | null | undefined {
      return systems && (tell(wkid, facts.base) ?? null)
    },

    isSameSpheroid(wkid: number, other: number): boolean | undefined {
      if (!systems) return
      const base = tables.getSpheroidStr(wkid)
      return !!base && base === tables.getSpheroidStr(other)
    },

    /** The entry of a system in one of the lists. */
    tell,
  }
  return tables
}
