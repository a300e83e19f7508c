import { isSameSystem } from './geometry/systems'

export interface SpatialReferenceJSON {
  wkid?: number
  latestWkid?: number
  wkt?: string
}

const webMercatorIds = [102100, 3857, 102113, 900913]

export default class SpatialReference {
  readonly declaredClass = 'corvane.SpatialReference'
  wkid?: number
  latestWkid?: number
  wkt?: string

  constructor(value: number | string | SpatialReferenceJSON) {
    if (typeof value === 'number') this.wkid = value
    else if (typeof value === 'string') this.wkt = value
    else {
      if (value.wkid != null) this.wkid = value.wkid
      if (value.latestWkid != null) this.latestWkid = value.latestWkid
      if (value.wkt != null) this.wkt = value.wkt
    }
  }

  isWebMercator(): boolean {
    return webMercatorIds.includes(this.wkid ?? 0) || webMercatorIds.includes(this.latestWkid ?? 0)
  }

  isGeographic(): boolean {
    return this.wkid === 4326 || (this.wkt?.trimStart().startsWith('GEOGCS') ?? false)
  }

  /** Ids that name the same system (102100 and 3857) are equal. */
  equals(other: SpatialReferenceJSON | null | undefined): boolean {
    return !!other && isSameSystem(this, other)
  }

  toJson(): SpatialReferenceJSON {
    const { wkid, latestWkid, wkt } = this
    if (wkid != null) return latestWkid != null ? { wkid, latestWkid } : { wkid }
    return wkt != null ? { wkt } : {}
  }

  static from(value: SpatialReference | SpatialReferenceJSON | number): SpatialReference {
    return value instanceof SpatialReference ? value : new SpatialReference(value)
  }
}
