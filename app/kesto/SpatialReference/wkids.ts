import SpatialReference from 'corvane/SpatialReference'

/** Parallel arrays: entries with the same index belong to the same system. */
export interface NamedSystems {
  wkids: number[]
  labels: string[]
}

/** Functions that need only a system's ID and name. They return undefined as long as there is no table. */
export function createWkidUtils(getTable: () => NamedSystems | undefined) {
  return {
    indexOfWkid: (wkid: number): number | undefined => getTable()?.wkids.indexOf(wkid),

    isValidWkid(wkid: number): boolean | undefined {
      return getTable()?.wkids.includes(wkid)
    },

    getSRLabel(wkid: number): string | undefined {
      const systems = getTable()
      return systems?.labels[systems.wkids.indexOf(wkid)]
    },

    /** Some systems have several IDs, which share one name. */
    isSameSR(wkid: number, other: number): boolean | undefined {
      const systems = getTable()
      if (!systems) return
      return systems.labels[systems.wkids.indexOf(wkid)] === systems.labels[systems.wkids.indexOf(other)]
    },

    isWebMercator,
    standardizeWkid: (wkid: number | string): number => (isWebMercator(wkid) ? 3857 : toInteger(wkid)),
  }
}

function isWebMercator(wkid: number | string): boolean {
  return new SpatialReference(toInteger(wkid)).isWebMercator()
}

function toInteger(wkid: number | string): number {
  return Number.parseInt(String(wkid), 10)
}
