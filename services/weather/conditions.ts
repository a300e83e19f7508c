/** Codes and descriptions of the weather by type. Each list goes from the lightest to the heaviest. */
const conditions = {
  dry: { 113: 'Clear/Sunny', 116: 'Partly Cloudy', 119: 'Cloudy', 122: 'Overcast' },
  mist: { 143: 'Mist', 248: 'Fog' },
  freezingMist: { 260: 'Freezing fog' },
  rain: {
    176: 'Patchy rain nearby',
    263: 'Patchy light drizzle',
    266: 'Light drizzle',
    293: 'Patchy light rain',
    296: 'Light rain',
    299: 'Moderate rain at times',
    302: 'Moderate rain',
    305: 'Heavy rain at times',
    308: 'Heavy rain',
  },
  rainShowers: {
    353: 'Light rain shower',
    356: 'Moderate or heavy rain shower',
    359: 'Torrential rain shower',
  },
  rainThunder: {
    200: 'Thundery outbreaks in nearby',
    386: 'Patchy light rain in area with thunder',
    389: 'Moderate or heavy rain in area with thunder',
  },
  freezingRain: {
    185: 'Patchy freezing drizzle nearby',
    281: 'Freezing drizzle',
    284: 'Heavy freezing drizzle',
    311: 'Light freezing rain',
    314: 'Moderate or Heavy freezing rain',
  },
  sleet: { 182: 'Patchy sleet nearby', 317: 'Light sleet', 320: 'Moderate or heavy sleet' },
  sleetShowers: { 362: 'Light sleet showers', 365: 'Moderate or heavy sleet showers' },
  hail: { 350: 'Ice pellets' },
  hailShowers: {
    374: 'Light showers of ice pellets',
    377: 'Moderate or heavy showers of ice pellets',
  },
  snow: {
    179: 'Patchy snow nearby',
    323: 'Patchy light snow',
    326: 'Light snow',
    329: 'Patchy moderate snow',
    332: 'Moderate snow',
    335: 'Patchy heavy snow',
    338: 'Heavy snow',
  },
  snowShowers: { 368: 'Light snow showers', 371: 'Moderate or heavy snow showers' },
  snowThunder: {
    392: 'Patchy light snow in area with thunder',
    395: 'Moderate or heavy snow in area with thunder',
  },
  snowStorm: { 227: 'Blowing snow', 230: 'Blizzard' },
} satisfies Record<string, Record<number, string>>
export default conditions

export type Kind = keyof typeof conditions
