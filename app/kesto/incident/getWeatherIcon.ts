import texts from '../nls/weather'

/** Images by the service's codes. Weather that looks different at night has a second one. */
const images: Record<string, string> = {
  113: 'sunny',
  116: 'cloudy3',
  119: 'cloudy5',
  122: 'overcast',
  143: 'mist',
  176: 'shower1',
  179: 'snow1',
  182: 'sleet',
  185: 'sleet',
  200: 'tstorm1',
  227: 'snow4',
  230: 'snow4',
  248: 'fog',
  260: 'fog',
  263: 'light_rain',
  266: 'light_rain',
  281: 'sleet',
  284: 'sleet',
  293: 'light_rain',
  296: 'light_rain',
  299: 'shower2',
  302: 'light_rain',
  305: 'shower2',
  308: 'shower3',
  311: 'sleet',
  314: 'sleet',
  317: 'sleet',
  320: 'sleet',
  323: 'snow1',
  326: 'snow1',
  329: 'snow2',
  332: 'snow3',
  335: 'snow4',
  338: 'snow5',
  350: 'hail',
  353: 'light_rain',
  356: 'shower2',
  359: 'shower3',
  362: 'sleet',
  365: 'sleet',
  368: 'snow2',
  371: 'snow5',
  374: 'hail',
  377: 'hail',
  386: 'tstorm1',
  389: 'tstorm3',
  392: 'snow2',
  395: 'snow4',
}
const withNightImage = /^(sunny|cloudy3|mist|fog|shower[12]|snow[123]|tstorm1)$/

/** The description of a weather code, and the file name of its image. */
export default function getWeatherIcon(code: unknown, atNight: boolean): { alt: string; file: string } {
  const kind = Number.parseInt(String(code), 10)
  const image = images[kind] ?? 'dunno'
  return {
    alt: texts[kind] ?? '',
    file: `${image}${atNight && withNightImage.test(image) ? '_night' : ''}.png`,
  }
}

/** Whether it is between 7 in the evening and 6 in the morning, at a time such as "2026-12-23 08:14 PM". */
export function isNight(time = ''): boolean {
  const [, clock = '', period] = time.split(' ')
  const hour = Number.parseInt(clock, 10)
  return period === 'AM' ? hour < 6 || hour === 12 : hour > 6 && hour < 12
}
