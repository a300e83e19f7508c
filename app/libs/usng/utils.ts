import { toPoint } from 'mgrs'

interface Place {
  text: string
  latitude: number
  longitude: number
}

export default {
  /** The location of a reference in the US National Grid or the military grid (MGRS), or null for any other text. */
  lookupMgrs(reference: string): Place | null {
    try {
      const [longitude, latitude] = toPoint(reference.replace(/\s+/g, ''))
      if (!Number.isFinite(latitude) || !Number.isFinite(longitude)) return null
      return { text: reference.toUpperCase(), latitude, longitude }
    } catch {
      return null
    }
  },
}
