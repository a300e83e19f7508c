/** A travel mode as network services describe it. Requests send the whole record back. */
export default interface TravelMode {
  name: string
  /** "AUTOMOBILE", "TRUCK", "WALK" or another one. */
  type?: string
  id?: string
  itemId?: string
  impedanceAttributeName?: string
  timeAttributeName?: string
  distanceAttributeName?: string
  [key: string]: unknown
}
