import type { StyleName } from '../maps/basemap/styles'
import type { ServiceEntry } from './types'

/** A basemap of the world, with tiles in one style. */
export default function baseMap(name: string, tileStyle: StyleName, description: string): ServiceEntry {
  return {
    name,
    description,
    copyright: 'Natural Earth; GeoNames; U.S. Census Bureau',
    kinds: ['MapServer'],
    tileStyle,
    layers: [],
  }
}
