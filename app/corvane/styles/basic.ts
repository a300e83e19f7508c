import Color from '../Color'

type Rgba = readonly [red: number, green: number, blue: number, alpha: number]

/** A color that stands out on a type of basemap, with matching settings for points, lines, or areas. */
interface StoredScheme {
  color: Rgba
  outline?: { color: Rgba; width: number }
  size?: number
  width?: number
  opacity?: number
}

interface StoredSchemes {
  primary: StoredScheme
  secondary: StoredScheme[]
}

type BasemapTone = 'light' | 'dark'
type Kind = 'point' | 'line' | 'polygon'

interface Theme {
  name: string
  label: string
  description: string
  basemapGroups: Record<BasemapTone, string[]>
  pointSchemes: Record<BasemapTone, StoredSchemes>
  lineSchemes: Record<BasemapTone, StoredSchemes>
  polygonSchemes: Record<BasemapTone, StoredSchemes>
}

export interface Scheme {
  color: Color
  opacity: number
  outline?: { color: Color; width: number }
  /** The size of a point or the width of a line, in pixels. */
  size?: number
  width?: number
}

export interface Schemes {
  primaryScheme: Scheme
  secondarySchemes: Scheme[]
}

const gray = (value: number): Rgba => [value, value, value, 1]
const orange: Rgba = [226, 119, 40, 1]

const createSchemes = (make: (...colors: Rgba[]) => StoredScheme, ...colors: Rgba[][]): StoredSchemes => {
  const [primary, ...secondary] = colors.map((each) => make(...each))
  return { primary: primary!, secondary }
}
const point = (color: Rgba, outline: Rgba) => ({ color, outline: { color: outline, width: 1 }, size: 8 })
const line = (color: Rgba) => ({ color, width: 2 })
const polygon = (color: Rgba, outline: Rgba) => ({
  color,
  outline: { color: outline, width: 1 },
  opacity: 0.8,
})

const themes: Theme[] = [
  {
    name: 'default',
    label: 'Default',
    description: 'Default theme for basic visualization of features.',
    basemapGroups: {
      light: ['streets', 'gray', 'topo', 'terrain', 'national-geographic', 'oceans', 'osm'],
      dark: ['satellite', 'hybrid', 'dark-gray'],
    },
    pointSchemes: {
      light: createSchemes(point, [gray(77), gray(255)], [orange, gray(255)], [gray(255), gray(51)]),
      dark: createSchemes(point, [gray(255), gray(26)], [orange, gray(255)], [gray(26), gray(178)]),
    },
    lineSchemes: {
      light: createSchemes(line, [gray(77)], [orange], [gray(255)]),
      dark: createSchemes(line, [gray(255)], [orange], [gray(26)]),
    },
    polygonSchemes: {
      light: createSchemes(
        polygon,
        [[227, 139, 79, 1], gray(255)],
        [gray(128), gray(255)],
        [gray(255), gray(128)],
      ),
      dark: createSchemes(
        polygon,
        [[227, 139, 79, 1], gray(51)],
        [gray(178), gray(51)],
        [gray(26), gray(128)],
      ),
    },
  },
]

const kinds: Record<string, Kind> = {
  corvaneGeometryPoint: 'point',
  corvaneGeometryMultipoint: 'point',
  corvaneGeometryPolyline: 'line',
  corvaneGeometryPolygon: 'polygon',
  point: 'point',
  line: 'line',
  polygon: 'polygon',
}

export interface SchemeOptions {
  theme: string
  basemap: string
  /** "point", "line" or "polygon", or the services' name of the type. */
  geometryType: string
}

/** The schemes that stand out on a basemap; null if the theme, basemap, or geometry type is unknown. */
export function getSchemes({ theme: name, basemap, geometryType }: SchemeOptions): Schemes | null {
  const theme = themes.find((candidate) => candidate.name === name)
  const kind = Object.hasOwn(kinds, geometryType) ? kinds[geometryType] : undefined
  const tone = theme && tones.find((candidate) => theme.basemapGroups[candidate].includes(basemap))
  if (!theme || !kind || !tone) return null
  const { primary, secondary } = theme[`${kind}Schemes`][tone]
  return { primaryScheme: copyScheme(primary), secondarySchemes: secondary.map(copyScheme) }
}

const tones: BasemapTone[] = ['light', 'dark']

/** The themes for a basemap, or all of them. */
export function getAvailableThemes(basemap?: string | null) {
  return themes
    .map(({ name, label, description, basemapGroups }) => ({
      name,
      label,
      description,
      basemaps: tones.flatMap((tone) => basemapGroups[tone]),
    }))
    .filter(({ basemaps }) => !basemap || basemaps.includes(basemap))
}

export function cloneScheme(scheme: Scheme): Scheme
export function cloneScheme(scheme?: Scheme | null): Scheme | null
export function cloneScheme(scheme?: Scheme | null): Scheme | null {
  return scheme ? copyScheme(scheme) : null
}

/** The copy has its own colors, so callers can change it. */
function copyScheme({ color, opacity = 1, outline, ...size }: StoredScheme | Scheme): Scheme {
  return {
    color: new Color(color),
    opacity,
    ...(outline && { outline: { color: new Color(outline.color), width: outline.width } }),
    ...size,
  }
}

const basic = { getSchemes, getAvailableThemes, cloneScheme }

export default basic
