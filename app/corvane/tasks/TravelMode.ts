/** How somebody travels, as network services describe it; they take the whole record back with a request. */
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
