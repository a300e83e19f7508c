export interface Style {
  water: string
  /** Three bands along the coast, the widest first. */
  shore: [string, string, string]
  coast: string
  land: string
  border: string
  borderBand: string
  state: string
  county: string
  halo: string
  country: string
  stateName: string
  capital: string
  city: string
  dot: string
  sea: string
}

export type StyleName = 'light' | 'dark'

const styles: Record<StyleName, Style> = {
  light: {
    water: '#c9dce6',
    shore: ['rgba(255,255,255,0.14)', 'rgba(255,255,255,0.2)', 'rgba(255,255,255,0.26)'],
    coast: '#8fb0c1',
    land: '#f6f3ea',
    border: '#a3968a',
    borderBand: 'rgba(190,166,140,0.22)',
    state: '#bdb3a6',
    county: '#ddd6ca',
    halo: 'rgba(250,248,242,0.92)',
    country: '#6e6459',
    stateName: '#a0958a',
    capital: '#2f2b27',
    city: '#4b4640',
    dot: '#5b544c',
    sea: '#6d95aa',
  },
  dark: {
    water: '#1b232c',
    shore: ['rgba(130,170,200,0.05)', 'rgba(130,170,200,0.06)', 'rgba(130,170,200,0.08)'],
    coast: '#46586a',
    land: '#2c333b',
    border: '#7a8592',
    borderBand: 'rgba(0,0,0,0.18)',
    state: '#505b67',
    county: '#3a434d',
    halo: 'rgba(30,36,43,0.9)',
    country: '#aab4be',
    stateName: '#76828e',
    capital: '#eef1f4',
    city: '#c3cad1',
    dot: '#aeb7c0',
    sea: '#5d7f99',
  },
}
export default styles
