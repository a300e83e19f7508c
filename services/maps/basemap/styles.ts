import type { TownColors } from './drawTown'

export interface Style {
  water: string
  /** Three bands along the coast, the widest first. */
  shore: [string, string, string]
  coast: string
  land: string
  /** Colors of countries, used instead of `land`. Neighbors get different ones. */
  countries?: string[]
  /** The color of towns that shine as if seen from above at night. */
  lights?: string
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
  town: TownColors
  /** For maps that show towns in a layer of their own. */
  hidesTowns?: true
}

export type StyleName = 'light' | 'dark' | 'grey' | 'ground' | 'countries' | 'parchment' | 'night'

const gray: Style = {
  water: '#d3d8db',
  shore: ['rgba(255,255,255,0.12)', 'rgba(255,255,255,0.16)', 'rgba(255,255,255,0.2)'],
  coast: '#b4bbc0',
  land: '#f4f5f5',
  border: '#b3b8bc',
  borderBand: 'rgba(0,0,0,0)',
  state: '#d0d4d7',
  county: '#e3e6e8',
  halo: 'rgba(248,249,249,0.92)',
  country: '#7b8287',
  stateName: '#a3a9ad',
  capital: '#565c61',
  city: '#71787d',
  dot: '#8f969b',
  sea: '#9aa3a9',
  town: {
    ground: '#e9ebec',
    park: '#dce5d9',
    house: '#d8dbdd',
    street: '#ffffff',
    arterial: '#ffffff',
    curb: '#c3c8cb',
  },
}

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
    town: {
      ground: '#efebe2',
      park: '#cfe6c0',
      house: '#e2dace',
      street: '#ffffff',
      arterial: '#fbdf9d',
      curb: '#d5ccbe',
    },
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
    town: {
      ground: '#2b333d',
      park: '#26402f',
      house: '#3a434e',
      street: '#4a5462',
      arterial: '#7a6a45',
      curb: '#1f252d',
    },
  },
  grey: gray,
  ground: { ...gray, hidesTowns: true },
  countries: {
    water: '#a9d3ea',
    shore: ['rgba(255,255,255,0.14)', 'rgba(255,255,255,0.2)', 'rgba(255,255,255,0.28)'],
    coast: '#4f8db0',
    land: '#f7e3a6',
    countries: ['#f9e29c', '#f5b9a6', '#bfdca0', '#d3bfe0', '#f8cf8e', '#9fd6cb'],
    border: '#7c5a6e',
    borderBand: 'rgba(124,90,110,0.2)',
    state: '#a58b96',
    county: 'rgba(165,139,150,0.45)',
    halo: 'rgba(255,255,255,0.78)',
    country: '#4d3645',
    stateName: '#7b6270',
    capital: '#1c1518',
    city: '#3a2d34',
    dot: '#3a2d34',
    sea: '#2f7299',
    town: {
      ground: '#f7efd8',
      park: '#bfdca0',
      house: '#e6d9bd',
      street: '#ffffff',
      arterial: '#fbd27a',
      curb: '#c3a98f',
    },
  },
  parchment: {
    water: '#d8c79f',
    shore: ['rgba(120,86,42,0.08)', 'rgba(120,86,42,0.12)', 'rgba(120,86,42,0.18)'],
    coast: '#6f4f2a',
    land: '#f3e6c4',
    border: '#8f4a32',
    borderBand: 'rgba(176,92,58,0.24)',
    state: '#b08a5c',
    county: '#dcc79c',
    halo: 'rgba(245,233,202,0.9)',
    country: '#7a3f28',
    stateName: '#9a7648',
    capital: '#3b2613',
    city: '#5b4023',
    dot: '#6f4f2a',
    sea: '#7d6238',
    town: {
      ground: '#ecdcb4',
      park: '#d3d3a0',
      house: '#d9c294',
      street: '#fbf3dc',
      arterial: '#e7c07a',
      curb: '#a5814f',
    },
  },
  night: {
    water: '#060b16',
    shore: ['rgba(70,110,170,0.05)', 'rgba(70,110,170,0.06)', 'rgba(70,110,170,0.08)'],
    coast: '#24385a',
    land: '#111a2b',
    lights: '#ffc76b',
    border: '#3d5173',
    borderBand: 'rgba(0,0,0,0)',
    state: '#25344f',
    county: '#19243a',
    halo: 'rgba(6,11,22,0.75)',
    country: '#7e93b8',
    stateName: '#5b6e91',
    capital: '#f4f6fb',
    city: '#cfd8ea',
    dot: '#ffe2ac',
    sea: '#3f5f92',
    town: {
      ground: '#18233a',
      park: '#142a2c',
      house: '#22304c',
      street: '#8a6f47',
      arterial: '#ffc76b',
      curb: '#0b1222',
    },
  },
}
export default styles
