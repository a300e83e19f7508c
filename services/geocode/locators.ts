interface Locator {
  description: string
  countries?: string[]
}

/** The geocode services by their path below `rest/services`. */
const locators = {
  World: {
    description:
      'Finds cities and countries around the world, and addresses and points of interest in the sample town. Names are from GeoNames (CC BY 4.0) and Natural Earth.',
  },
  'Planning/Addresses': {
    description: 'Finds only addresses, intersections and points of interest in the sample town.',
    countries: ['US'],
  },
} satisfies Record<string, Locator>
export default locators as Record<LocatorName, Locator>

export type LocatorName = keyof typeof locators
