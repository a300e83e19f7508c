import type { FeatureLike } from 'ol/Feature'
import Fill from 'ol/style/Fill'
import Stroke from 'ol/style/Stroke'
import Style from 'ol/style/Style'
import Text from 'ol/style/Text'

const colors: Record<string, string> = {
  'Areal Flood Advisory': '217,54,158',
  'Areal Flood Warning': '66,232,227',
  'Areal Flood Watch': '116,212,32',
  'Fire Weather Warning': '110,238,112',
  'Fire Weather Watch': '236,106,45',
  'Flood Warning': '218,174,117',
  'Frost Advisory': '122,128,214',
  'Gale Warning': '171,207,79',
  'Gale Watch': '162,34,231',
  'Hazardous Seas Warning': '37,146,235',
  'High Surf Advisory': '201,28,224',
  'High Wind Warning': '121,62,203',
  'High Wind Watch': '66,118,229',
  'Lake Wind Advisory': '72,39,238',
  'Marine Warning': '228,234,96',
  'Rip Current Statement': '101,203,72',
  'Severe Thunderstorm Warning': '223,102,91',
  'Small Craft Advisory': '91,239,165',
  'Small Craft for Hazardous Seas Advisory': '46,234,184',
  'Small Craft for Rough Bar Advisory': '205,29,56',
  'Small Craft for Winds Advisory': '114,205,137',
  'Storm Watch': '203,46,109',
  'Wind Advisory': '235,210,111',
  'Winter Weather Advisory': '23,189,235',
}

/** The cached styles of labels, by value and text. */
export const styleCache_Watches0: Record<string, Style> = {}

export function categories_Watches0(_feature: FeatureLike, value: unknown): Style[] {
  const color = Object.hasOwn(colors, String(value)) ? colors[String(value)] : '233,55,210'
  return [
    new Style({
      stroke: new Stroke({ color: 'rgba(0,0,0,0.54)', lineCap: 'butt', lineJoin: 'miter', width: 0 }),
      fill: new Fill({ color: `rgba(${color},0.54)` }),
    }),
  ]
}

export function style_Watches0(feature: FeatureLike): Style[] {
  const labelText = ''
  const value = feature.get('prod_type')
  const label = (styleCache_Watches0[`${value}_${labelText}`] ??= new Style({
    text: new Text({
      text: labelText,
      font: '16.9px sans-serif',
      textAlign: 'left',
      offsetX: 5,
      offsetY: 3,
      fill: new Fill({ color: 'black' }),
    }),
  }))
  return [label, ...categories_Watches0(feature, value)]
}
