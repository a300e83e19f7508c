import { expect, inject, test } from 'vitest'

const services = inject('services')
const root = '/server/rest/services'
const world = `${root}/World/GeocodeServer`
const addresses = `${root}/Planning/Addresses/GeocodeServer`

// biome-ignore lint/suspicious/noExplicitAny: responses of several kinds
async function post(path: string, parameters: Record<string, string | object> = {}): Promise<any> {
  const texts = Object.entries(parameters).map(([name, value]): [string, string] => [
    name,
    typeof value === 'string' ? value : JSON.stringify(value),
  ])
  const body = new URLSearchParams([['f', 'json'], ...texts])
  return (await fetch(services + path, { method: 'POST', body })).json()
}

async function suggest(text: string, options: Record<string, string | object> = {}): Promise<string[]> {
  const { suggestions } = await post(`${world}/suggest`, { text, ...options })
  return suggestions.map((suggestion: { text: string }) => suggestion.text)
}

async function find(text: string, options: Record<string, string | object> = {}) {
  return (await post(`${world}/findAddressCandidates`, { SingleLine: text, ...options })).candidates
}

test.each([
  ['par', 'Paris, Île-de-France, France'],
  ['PARIS TEX', 'Paris, Texas, United States'],
  ['copnhag', 'Copenhagen, Capital Region, Denmark'],
  ['new yrok', 'New York City, New York, United States'],
  ['san fran calif', 'San Francisco, California, United States'],
  ['110 o str', '1102 O Street, Lincoln, NE 68508'],
  ['muller caf', /^Café Müller Gallery, \d+ \w+ Street, Lincoln, NE 68508$/],
])('typing "%s" suggests the intended place first', async (text, expected) => {
  expect((await suggest(text))[0]).toEqual(
    typeof expected === 'string' ? expected : expect.stringMatching(expected),
  )
})

test.each([
  ['paris', 'Paris, Île-de-France, France'],
  ['Texas Paris', 'Paris, Texas, United States'],
  ['pariss france', 'Paris, Île-de-France, France'],
  ['londn', 'London, England, United Kingdom'],
  ['sao paulo', 'São Paulo, Brazil'],
  ['MÜNCHEN', 'Munich, Bavaria, Germany'],
  ['st louis missouri', 'St. Louis, Missouri, United States'],
  ['Ulm 89073 Germany', 'Ulm, Baden-Wurttemberg, Germany'],
  ['laquila', "L'Aquila, Abruzzo, Italy"],
  ['kansas', 'Kansas, United States'],
  ['new york', 'New York City, New York, United States'],
  ['washington', 'Washington, D.C., District of Columbia, United States'],
  ['deutschland', 'Germany'],
  ['usa', 'United States'],
  ['1102 O Street', '1102 O Street, Lincoln, NE 68508'],
  ['o st 1102, lincoln nebraska', '1102 O Street, Lincoln, NE 68508'],
  // This number doesn't exist, but is between two that do.
  ['1110 O Street', '1110 O Street, Lincoln, NE 68508'],
  ['622 K Street, Apt 4', '622 K Street, Lincoln, NE 68508'],
  ['Suite #702, 1102 O St, Lincoln', '1102 O Street, Lincoln, NE 68508'],
  ['622A K St., 2nd floor, Lincoln, NE 68508-1234, USA', '622 K Street, Lincoln, NE 68508'],
  ['622 1/2 K Street # 4-B', '622 K Street, Lincoln, NE 68508'],
  ['Lincoln, NE 68508', 'Lincoln, Nebraska, United States'],
  ['14th and O', 'O Street & 14th Street, Lincoln, NE 68508'],
  ['12 Rue de Rivoli, Paris, France', 'Paris, Île-de-France, France'],
  ['2.35, 48.85', '2.35 48.85'],
  ['48.85 N 2.35 E', '2.35 48.85'],
])('"%s" finds %s first', async (text, expected) => {
  expect((await find(text))[0].address).toBe(expected)
})

test.each([
  ['622 Oak Avenue', []],
  ['622 Lincoln Street', []],
  ['622 Kay Street, Lincoln, NE', []],
  ['622 K Street, Lincoln, NE', ['622 K Street, Lincoln, NE 68508']],
])('"%s" never finds the same number on another street', async (SingleLine, expected) => {
  const { candidates } = await post(`${addresses}/findAddressCandidates`, { SingleLine, maxLocations: '1' })
  expect(candidates.map(({ address }: { address: string }) => address)).toEqual(expected)
})

test('incomplete text finds the place that was suggested for it', async () => {
  const nearby = { location: { x: -96.7, y: 40.81, spatialReference: { wkid: 4326 } }, distance: '50000' }
  const [first] = await suggest('City H', nearby)
  expect(first).toContain('City Hall')
  expect(first).toContain((await find('City H', nearby))[0].address)
})

test('the key of a suggestion finds exactly that place, whatever the text', async () => {
  const { suggestions } = await post(`${world}/suggest`, { text: 'springfield', maxSuggestions: '3' })
  expect(suggestions).toHaveLength(3)
  for (const { text, magicKey } of suggestions) {
    const found = await find('springfield', { magicKey })
    expect(found.map(({ address }: { address: string }) => address)).toEqual([text])
  }
  // If a key is from outdated data, the search uses the text instead.
  expect((await find('Oslo', { magicKey: 'm23--nothing' }))[0].address).toContain('Norway')
})

test('a candidate has the requested fields, and coordinates in the requested reference system', async () => {
  const outSR = { wkid: 102100 }
  const response = await post(`${world}/findAddressCandidates`, {
    Address: '1102 O St',
    City: 'Lincoln',
    outSR,
    outFields: 'addr_type,StAddr,City',
  })
  expect(response.spatialReference).toEqual(outSR)
  const [{ location, extent, score, attributes }] = response.candidates
  expect(attributes).toEqual({ Addr_type: 'PointAddress', StAddr: '1102 O Street', City: 'Lincoln' })
  expect(score).toBe(100)
  expect(location.x).toBeCloseTo(-10766443, -1)
  expect(extent.xmin < location.x && location.x < extent.xmax && extent.ymin < location.y).toBe(true)
  const lambert = await post(`${world}/findAddressCandidates`, { SingleLine: 'paris', outSR: '2154' })
  expect(lambert.candidates[0].location.x).toBeCloseTo(652216, -2)
})

test.each([
  // The streets of this town are known, so the extent is only as wide as they are.
  ['Lincoln, Nebraska', 0.05, 0.07],
  // The streets of these towns aren't known, so the extent includes neighboring towns.
  ['Papillion, Nebraska', 0.1, 0.5],
  ['Broken Bow, Nebraska', 0.6, 2],
])(
  "the extent of %s shows its streets, or neighboring towns if its streets aren't known",
  async (town, min, max) => {
    const [{ extent, location }] = await find(town)
    expect(extent.xmin < location.x && location.x < extent.xmax).toBe(true)
    expect(extent.xmax - extent.xmin).toBeGreaterThan(min)
    expect(extent.xmax - extent.xmin).toBeLessThan(max)
  },
)

test('nearby places come first, and results can be limited by extent, country, category, and number', async () => {
  const springfield = { x: -89.64, y: 39.8, spatialReference: { wkid: 4326 } }
  expect((await suggest('springf', { location: springfield, distance: '50000' }))[0]).toContain('Illinois')
  const texas = { xmin: -106, ymin: 26, xmax: -94, ymax: 36, spatialReference: { wkid: 4326 } }
  expect(await suggest('paris', { searchExtent: texas })).toEqual(['Paris, Texas, United States'])
  for (const countryCode of ['CA', 'CAN', 'Canada'])
    expect((await find('paris', { countryCode }))[0].address).toBe('Paris, Ontario, Canada')
  const parks = await find('heron', { category: 'Park', outFields: 'Type' })
  expect(parks.map(({ attributes }: { attributes: object }) => attributes)).toEqual([{ Type: 'Park' }])
  expect(await find('paris', { maxLocations: '2' })).toHaveLength(2)
})

test.each<[string, object, object]>([
  ['a house', { x: -96.71661, y: 40.81176 }, { Address: '1102 O Street', City: 'Lincoln', Postal: '68508' }],
  ['a town', { x: 2.35, y: 48.85 }, { Match_addr: 'Paris, Île-de-France, France', Address: '' }],
  ['a country', { x: 10, y: 25 }, { Match_addr: 'Algeria', City: '' }],
  [
    'a point of interest in the open sea, which has no address',
    { x: -123.39, y: -48.88, spatialReference: { wkid: 4326 } },
    { Match_addr: 'Point Nemo', Addr_type: 'POI', Address: '', City: '', Region: '' },
  ],
])('reverse geocoding finds %s', async (_, location, address) => {
  const response = await post(`${world}/reverseGeocode`, { location, distance: '1500' })
  expect(response).toMatchObject({ address, location: { spatialReference: { wkid: 4326 } } })
})

test('geocoding a list of addresses keeps their order, and includes those without a match', async () => {
  const records = Array.from({ length: 1000 }, (_, index) => ({
    attributes: {
      OBJECTID: index + 1,
      ...(index % 10
        ? { Address: `${(index % 40) + 1}02 O Street`, City: 'Lincoln' }
        : { Address: 'Xyzzyx' }),
    },
  }))
  const { locations } = await post(`${world}/geocodeAddresses`, {
    addresses: { records },
    sourceCountry: 'USA',
  })
  expect(
    locations.map(({ attributes }: { attributes: { ResultID: number } }) => attributes.ResultID),
  ).toEqual(records.map(({ attributes }) => attributes.OBJECTID))
  expect(locations[0]).toMatchObject({
    score: 0,
    location: { x: 'NaN', y: 'NaN' },
    attributes: { Status: 'U' },
  })
  expect(locations[5]).toMatchObject({ score: 100, attributes: { StAddr: '602 O Street' } })
  const tooMany = { records: [...records, ...records] }
  expect(await post(`${world}/geocodeAddresses`, { addresses: tooMany })).toMatchObject({
    error: { code: 400 },
  })
})

test('the smaller locator finds only places in the sample town', async () => {
  expect((await post(`${addresses}/suggest`, { text: 'city hall' })).suggestions).toHaveLength(1)
  expect((await post(`${addresses}/findAddressCandidates`, { SingleLine: 'Paris' })).candidates).toEqual([])
  expect(await post(`${addresses}/reverseGeocode`, { location: '2.35,48.85' })).toMatchObject({
    error: { code: 404 },
  })
})

test('both locators are listed and described, and the portal refers to the first', async () => {
  const { helperServices } = await post('/portal/sharing/rest/portals/self')
  expect(helperServices.geocode).toMatchObject([{ url: services + world, singleLineFieldName: 'SingleLine' }])
  for (const url of [world, addresses]) {
    expect(await post(url)).toMatchObject({
      singleLineAddressField: { name: 'SingleLine' },
      locatorProperties: { MaxBatchSize: 1000 },
      capabilities: 'Geocode,ReverseGeocode,Suggest',
    })
    const folder = url.slice(0, url.lastIndexOf('/', url.lastIndexOf('/') - 1))
    expect(JSON.stringify(await post(folder))).toContain('GeocodeServer')
    expect(await (await fetch(`${services}${url}?f=html`)).text()).toContain('sample town')
  }
  expect(await post(`/switch/error:503${world}/suggest`, { text: 'a' })).toMatchObject({
    error: { code: 503 },
  })
})

test.each<[string, Record<string, string | object>]>([
  ['findAddressCandidates', {}],
  ['findAddressCandidates', { SingleLine: 'a', maxLocations: 'many' }],
  ['findAddressCandidates', { SingleLine: 'a', searchExtent: '[null]' }],
  ['findAddressCandidates', { SingleLine: 'a', searchExtent: 'null' }],
  ['findAddressCandidates', { SingleLine: 'a', countryCode: 'Atlantis' }],
  ['findAddressCandidates', { SingleLine: 'a', outSR: 'here' }],
  ['suggest', { text: 'a', location: { x: 1e300, y: 0 } }],
  ['suggest', { text: 'a', location: '0,0', distance: '-1' }],
  ['reverseGeocode', {}],
  ['reverseGeocode', { location: 'null' }],
  ['reverseGeocode', { location: '0,91' }],
  ['geocodeAddresses', {}],
  ['geocodeAddresses', { addresses: '{"records":' }],
  ['geocodeAddresses', { addresses: 'null' }],
])('%s refuses %j', async (operation, parameters) => {
  expect(await post(`${world}/${operation}`, parameters)).toMatchObject({ error: { code: 400 } })
})

test.each(['', ' \0 ', '"; DROP TABLE cities; --', 'a'.repeat(8000), 'ab '.repeat(2600), '\ud800', '東京'])(
  'a search for %j finishes in time and without an error',
  async (text) => {
    const start = performance.now()
    expect(await suggest(text)).toBeInstanceOf(Array)
    expect(await find(text)).toBeInstanceOf(Array)
    expect(performance.now() - start).toBeLessThan(5000)
  },
)
