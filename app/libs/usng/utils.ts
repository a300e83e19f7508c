import { toPoint } from 'mgrs'

interface Place {
  text: string
  latitude: number
  longitude: number
}

export default {
  /** Where a reference of the US National Grid or of the military grid lies; null for another text. */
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
