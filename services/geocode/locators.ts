interface Locator {
  description: string
  countries?: string[]
}

/** The geocode services by their path below `rest/services`. */
const locators = {
  World: {
    description:
      'Finds the towns and countries of the world, and the addresses and sights of the sample town. Names come from GeoNames (CC BY 4.0) and Natural Earth.',
  },
  'Planning/Addresses': {
    description: 'Finds the addresses, crossings and sights of the sample town, and nothing else.',
    countries: ['US'],
  },
} satisfies Record<string, Locator>
export default locators as Record<LocatorName, Locator>

export type LocatorName = keyof typeof locators
