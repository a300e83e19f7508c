import { finestLevel } from './tileInfo'

interface Colors {
  water: string
  shore: string
  coast: string
  land: string
  town: string
  center: string
  industry: string
  park: string
  building: string
  wall: string
  street: string
  arterial: string
  curb: string
  border: string
  borderBand: string
  state: string
  county: string
  halo: string
  country: string
  stateName: string
  city: string
  sea: string
}

const light: Colors = {
  water: '#c3dbe8',
  shore: 'rgba(255, 255, 255, 0.22)',
  coast: '#8db1c4',
  land: '#f7f4ec',
  town: '#efebe2',
  center: '#f3e9dc',
  industry: '#e8e6e6',
  park: '#cfe6c0',
  building: '#e2dace',
  wall: '#cfc5b6',
  street: '#ffffff',
  arterial: '#fbdf9d',
  curb: '#d5ccbe',
  border: '#94877a',
  borderBand: 'rgba(190, 166, 140, 0.25)',
  state: '#b5a99b',
  county: '#ddd6ca',
  halo: 'rgba(255, 253, 248, 0.9)',
  country: '#5d544a',
  stateName: '#978b7e',
  city: '#36312c',
  sea: '#5d8aa3',
}

const dark: Colors = {
  water: '#141c26',
  shore: 'rgba(120, 160, 200, 0.05)',
  coast: '#3e5468',
  land: '#262d36',
  town: '#2b333d',
  center: '#323a44',
  industry: '#2a2f37',
  park: '#26402f',
  building: '#3a434e',
  wall: '#4a5562',
  street: '#4a5462',
  arterial: '#7a6a45',
  curb: '#1f252d',
  border: '#7d8a98',
  borderBand: 'rgba(140, 160, 180, 0.1)',
  state: '#566270',
  county: '#3a4450',
  halo: 'rgba(24, 30, 38, 0.9)',
  country: '#b9c3ce',
  stateName: '#7f8b98',
  city: '#e3e8ee',
  sea: '#5f7f9a',
}

const round = { 'line-join': 'round', 'line-cap': 'round' }
const regular = ['Source Sans 3 Regular']
const bold = ['Source Sans 3 SemiBold']
const italic = ['Source Sans 3 Italic']

/** The font files, each with the characters that it contains. */
const faces = Object.fromEntries(
  Object.entries({ [regular[0]]: '400-normal', [bold[0]]: '600-normal', [italic[0]]: '400-italic' }).map(
    ([name, variant]) => [
      name,
      [
        face('latin', variant, [
          'U+0000-00FF',
          'U+0131',
          'U+0152-0153',
          'U+02C6',
          'U+02DA',
          'U+02DC',
          'U+2000-206F',
        ]),
        face('latin-ext', variant, [
          'U+0100-0130',
          'U+0132-0151',
          'U+0154-02BA',
          'U+1E00-1E9F',
          'U+1EF2-1EFF',
        ]),
        face('greek', variant, ['U+0370-03FF']),
        face('cyrillic', variant, ['U+0400-045F', 'U+0490-0491', 'U+04B0-04B1', 'U+2116']),
      ],
    ],
  ),
)

function face(script: string, variant: string, range: string[]) {
  return { url: `../faces/source-sans-3-${script}-${variant}.woff2`, 'unicode-range': range }
}

/** The whole map, only what goes below other layers, or only the names, which go above them. */
const documents = {
  root: [createGroundLayers, createNameLayers],
  ground: [createGroundLayers],
  names: [createNameLayers],
}

/** The style documents by file name. */
const styles: Record<string, object> = Object.fromEntries(
  Object.entries(documents).flatMap(([name, layers]) =>
    Object.entries({ '': light, '-dark': dark }).map(([suffix, colors]) => [
      `${name}${suffix}.json`,
      {
        version: 8,
        name: `Streets${suffix}`,
        sprite: `../sprites/sprite${suffix}`,
        glyphs: '../fonts/{fontstack}/{range}.pbf',
        'font-faces': faces,
        sources: { streets: { type: 'vector', url: '../../' } },
        layers: layers.flatMap((createLayers) => createLayers(colors)),
      },
    ]),
  ),
)
export default styles

/** Values by zoom level. Between two levels, they are interpolated. */
type Stops = Record<number, number>

function interpolate(stops: Stops, base = 1.4) {
  const pairs = Object.entries(stops).flatMap(([zoom, value]) => [Number(zoom), value])
  return ['interpolate', ['exponential', base], ['zoom'], ...pairs]
}

function layer(id: string, type: string, sourceLayer: string, options: object) {
  return { id, type, source: 'streets', 'source-layer': sourceLayer, ...options }
}

function createGroundLayers(colors: Colors): object[] {
  const fill = (id: string, sourceLayer: string, color: string, filter?: unknown[]) =>
    layer(id, 'fill', sourceLayer, { paint: { 'fill-color': color }, ...(filter && { filter }) })
  const line = (
    id: string,
    sourceLayer: string,
    color: string,
    width: unknown,
    options: object = {},
    paint = {},
  ) =>
    layer(id, 'line', sourceLayer, {
      layout: round,
      paint: { 'line-color': color, 'line-width': width, ...paint },
      ...options,
    })
  const kind = (name: string) => ['==', ['get', 'kind'], name]
  const street = (id: string, minzoom: number, widths: Stops) => {
    const curbs = Object.entries(widths).map(([zoom, width]) => [zoom, width + (Number(zoom) < 13 ? 0.8 : 2)])
    const width = interpolate(widths, 1.9)
    return {
      id,
      options: { filter: kind(id), minzoom },
      width,
      curbs: interpolate(Object.fromEntries(curbs), 1.9),
    }
  }
  const streets = [
    street('local', 12, { 12: 0.6, 14: 3, 17: 25 }),
    street('collector', 10, { 10: 0.6, 14: 4.5, 17: 29 }),
    street('arterial', 9, { 9: 0.8, 14: 6, 17: 33 }),
  ]
  return [
    { id: 'water', type: 'background', paint: { 'background-color': colors.water } },
    ...[22, 13, 6].map((width, index) =>
      line(`shore-${index}`, 'coast', colors.shore, interpolate({ 0: width * 0.35, 5: width }), {
        filter: kind('sea'),
      }),
    ),
    fill('land', 'land', colors.land),
    layer('lakes', 'fill', 'lake', {
      filter: kind('water'),
      paint: { 'fill-color': colors.water, 'fill-outline-color': colors.coast },
    }),
    fill('land-in-lakes', 'lake', colors.land, kind('land')),
    fill('town', 'ground', colors.town, kind('town')),
    fill('centre', 'ground', colors.center, kind('centre')),
    fill('industry', 'ground', colors.industry, kind('industry')),
    fill('parks', 'ground', colors.park, kind('park')),
    line('counties', 'county', colors.county, 0.9),
    line('states', 'state', colors.state, interpolate({ 2: 0.5, 8: 1.4 }), {}, { 'line-dasharray': [5, 3] }),
    line('border-bands', 'border', colors.borderBand, interpolate({ 2: 2, 8: 9 })),
    line('borders', 'border', colors.border, interpolate({ 0: 0.6, 8: 1.6 })),
    line('coasts', 'coast', colors.coast, interpolate({ 0: 0.5, 8: 1.1 })),
    ...streets.map(({ id, options, curbs }) => line(`${id}-curbs`, 'street', colors.curb, curbs, options)),
    ...streets.map(({ id, options, width }) =>
      line(`${id}-streets`, 'street', id === 'arterial' ? colors.arterial : colors.street, width, options),
    ),
    layer('buildings', 'fill', 'building', {
      paint: { 'fill-color': colors.building, 'fill-outline-color': colors.wall },
    }),
  ]
}

function createNameLayers(colors: Colors): object[] {
  const text = (
    id: string,
    kind: string,
    font: string[],
    size: unknown,
    color: string,
    layout: object = {},
  ) =>
    layer(id, 'symbol', 'name', {
      filter: ['==', ['get', 'kind'], kind],
      layout: {
        'text-field': ['get', 'name'],
        'text-font': font,
        'text-size': size,
        'text-max-width': 8,
        ...layout,
      },
      paint: { 'text-color': color, 'text-halo-color': colors.halo, 'text-halo-width': 1.4 },
    })
  const nextToIcon = { 'text-anchor': 'left', 'text-offset': [0.5, 0], 'text-max-width': 20 }
  const sizeByRank = (base: number, step: number) => ['+', base, ['*', step, ['get', 'size']]]
  const streetNames = (id: string, minzoom: number, filter: unknown[]) =>
    layer(id, 'symbol', 'street', {
      minzoom,
      filter,
      layout: {
        'symbol-placement': 'line',
        'symbol-spacing': 320,
        'text-field': ['get', 'name'],
        'text-font': regular,
        'text-size': interpolate({ 14: 10.5, [finestLevel]: 14 }),
      },
      paint: { 'text-color': colors.country, 'text-halo-color': colors.halo, 'text-halo-width': 1.4 },
    })
  return [
    streetNames('street-names', 15, ['==', ['get', 'kind'], 'local']),
    streetNames('main-street-names', 14, ['!=', ['get', 'kind'], 'local']),
    text('sights', 'sight', regular, 12, colors.city, { 'icon-image': ['get', 'icon'], ...nextToIcon }),
    text('state-names', 'state', regular, 12, colors.stateName, {
      'text-transform': 'uppercase',
      'text-letter-spacing': 0.15,
    }),
    text('cities', 'city', regular, sizeByRank(11.5, 1), colors.city, {
      'icon-image': 'city',
      ...nextToIcon,
    }),
    text('capitals', 'capital', bold, sizeByRank(11.5, 1), colors.city, {
      'icon-image': 'capital',
      ...nextToIcon,
    }),
    text('seas', 'sea', italic, ['+', 12, ['*', 3, ['get', 'size']]], colors.sea, { 'text-max-width': 6 }),
    text(
      'countries',
      'country',
      bold,
      ['interpolate', ['linear'], ['zoom'], 1, 10.5, 6, sizeByRank(12, 1)],
      colors.country,
      {
        // Letter spacing would break up connected scripts such as Arabic.
        'text-max-width': 12,
        'text-letter-spacing': ['case', ['has', 'local'], 0, 0.06],
        'text-field': [
          'case',
          ['has', 'local'],
          ['concat', ['get', 'name'], '\n', ['get', 'local']],
          ['get', 'name'],
        ],
      },
    ),
  ]
}
