import { type Endpoints, parametersOf, registerReadOperation } from '../Endpoints'
import ServiceFault from '../ServiceFault'
import report from './report'

const endpoints: Endpoints = (server, { settings }) => {
  registerReadOperation(server, '/server/rest/weather', (request) => {
    const [latitude, longitude] = readLocation(parametersOf(request)['q'])
    if (settings.weatherService) return fetchWeather(settings.weatherService, `${latitude},${longitude}`)
    return report(latitude, longitude, Date.now())
  })
}
export default endpoints

function readLocation(text = ''): [latitude: number, longitude: number] {
  const [latitude = Number.NaN, longitude = Number.NaN, ...others] = text
    .split(',')
    .map((part) => (part.trim() ? Number(part) : Number.NaN))
  if (others.length || !(Math.abs(latitude) <= 90) || !Number.isFinite(longitude))
    throw new ServiceFault(400, 'Enter a location in q as "latitude,longitude".')
  // Maps continue beyond the date line, so longitudes can exceed 180 degrees.
  return [latitude, longitude - 360 * Math.round(longitude / 360)]
}

/** The service's URL contains a key, which must not appear in the response or the log. */
async function fetchWeather(service: string, location: string): Promise<unknown> {
  try {
    const response = await fetch(`${service}&q=${location}`, { signal: AbortSignal.timeout(20_000) })
    if (response.ok) return await response.json()
  } catch {}
  throw new ServiceFault(502, 'The weather service isn’t responding.')
}
