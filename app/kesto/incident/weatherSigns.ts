/** By the service's codes: what it is like, and its picture; what looks different at night has a second one. */
const kinds: Record<string, [description: string, picture: string]> = {
  113: ['Clear/Sunny', 'sunny'],
  116: ['Partly Cloudy', 'cloudy3'],
  119: ['Cloudy', 'cloudy5'],
  122: ['Overcast', 'overcast'],
  143: ['Mist', 'mist'],
  176: ['Patchy rain nearby', 'shower1'],
  179: ['Patchy snow nearby', 'snow1'],
  182: ['Patchy sleet nearby', 'sleet'],
  185: ['Patchy freezing drizzle nearby', 'sleet'],
  200: ['Thundery outbreaks in nearby', 'tstorm1'],
  227: ['Blowing snow', 'snow4'],
  230: ['Blizzard', 'snow4'],
  248: ['Fog', 'fog'],
  260: ['Freezing fog', 'fog'],
  263: ['Patchy light drizzle', 'light_rain'],
  266: ['Light drizzle', 'light_rain'],
  281: ['Freezing drizzle', 'sleet'],
  284: ['Heavy freezing drizzle', 'sleet'],
  293: ['Patchy light rain', 'light_rain'],
  296: ['Light rain', 'light_rain'],
  299: ['Moderate rain at times', 'shower2'],
  302: ['Moderate rain', 'light_rain'],
  305: ['Heavy rain at times', 'shower2'],
  308: ['Heavy rain', 'shower3'],
  311: ['Light freezing rain', 'sleet'],
  314: ['Moderate or Heavy freezing rain', 'sleet'],
  317: ['Light sleet', 'sleet'],
  320: ['Moderate or heavy sleet', 'sleet'],
  323: ['Patchy light snow', 'snow1'],
  326: ['Light snow', 'snow1'],
  329: ['Patchy moderate snow', 'snow2'],
  332: ['Moderate snow', 'snow3'],
  335: ['Patchy heavy snow', 'snow4'],
  338: ['Heavy snow', 'snow5'],
  350: ['Ice pellets', 'hail'],
  353: ['Light rain shower', 'light_rain'],
  356: ['Moderate or heavy rain shower', 'shower2'],
  359: ['Torrential rain shower', 'shower3'],
  362: ['Light sleet showers', 'sleet'],
  365: ['Moderate or heavy sleet showers', 'sleet'],
  368: ['Light snow showers', 'snow2'],
  371: ['Moderate or heavy snow showers', 'snow5'],
  374: ['Light showers of ice pellets', 'hail'],
  377: ['Moderate or heavy showers of ice pellets', 'hail'],
  386: ['Patchy light rain in area with thunder', 'tstorm1'],
  389: ['Moderate or heavy rain in area with thunder', 'tstorm3'],
  392: ['Patchy light snow in area with thunder', 'snow2'],
  395: ['Moderate or heavy snow in area with thunder', 'snow4'],
}
/**
 * The pictures that have a second file for the night. The pattern covers the whole name, so
 * cloudy5, shower3 or tstorm3 keep the same file at any hour.
 */
const changing = /^(sunny|cloudy3|mist|fog|shower[12]|snow[123]|tstorm1)$/

/** What a code stands for, in words and as the file of a picture. */
export default function weatherSign(code: unknown, atNight: boolean): { alt: string; file: string } {
  // Codes may be numbers or numeric strings. An unknown or missing one gets an empty description
  // and the picture "dunno". For example, "113" at night gives "Clear/Sunny" and sunny_night.png,
  // but 119 gives cloudy5.png at night, too.
  const [alt, picture] = kinds[Number.parseInt(String(code), 10)] ?? ['', 'dunno']
  return { alt, file: `${picture}${atNight && changing.test(picture) ? '_night' : ''}.png` }
}

/** From 7 in the evening to 6 in the morning, by a time such as "2026-12-23 08:14 PM". */
export function isNight(time = ''): boolean {
  // The date before the first space is skipped. An empty time leaves no clock, so the hour is NaN,
  // every comparison fails, and it counts as day.
  const [, clock = '', half] = time.split(' ')
  // Parsing stops at the colon, so "08:14" gives 8. Minutes don't matter, because both limits are
  // full hours.
  const hour = Number.parseInt(clock, 10)
  // On a 12-hour clock, 12 comes before 1: 12 AM is midnight and counts as night, while 12 PM is
  // noon and doesn't. So 05:59 AM is night and 06:00 AM is day; 06:59 PM is day and 07:00 PM is
  // night.
  return half === 'AM' ? hour < 6 || hour === 12 : hour > 6 && hour < 12
}
