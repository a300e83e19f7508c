import { isGeographicId } from './geometry/geographicIds'
import { isSameSystem, standardWkid } from './geometry/systems'

export interface SpatialReferenceJSON {
  wkid?: number
  latestWkid?: number
  wkt?: string
}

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
    return standardWkid(this) === 3857
  }

  /** Whether coordinates are longitude and latitude, in any datum. */
  isGeographic(): boolean {
    const wkid = standardWkid(this)
    return wkid != null ? isGeographicId(wkid) : /^\s*(GEOGCS|GEOGCRS|GEODCRS)\b/i.test(this.wkt ?? '')
  }

  /** Different IDs of the same system, such as 102100 and 3857, are equal. */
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
