import { type Endpoints, operation, parametersOf } from '../Endpoints'
import ServiceFault from '../ServiceFault'
import report from './report'

const endpoints: Endpoints = (server, { settings }) => {
  operation(server, '/server/rest/weather', (request) => {
    const [latitude, longitude] = readPlace(parametersOf(request)['q'])
    if (settings.weatherService) return askOutside(settings.weatherService, `${latitude},${longitude}`)
    return report(latitude, longitude, Date.now())
  })
}
export default endpoints

function readPlace(text = ''): [latitude: number, longitude: number] {
  const [latitude = Number.NaN, longitude = Number.NaN, ...more] = text
    .split(',')
    .map((part) => (part.trim() ? Number(part) : Number.NaN))
  if (more.length || !(Math.abs(latitude) <= 90) || !Number.isFinite(longitude))
    throw new ServiceFault(400, 'Enter a location in q as "latitude,longitude".')
  // Maps continue beyond the date line, so longitudes can exceed 180 degrees.
  return [latitude, longitude - 360 * Math.round(longitude / 360)]
}

/** The service's URL contains a key, which must not appear in the response or the log. */
async function askOutside(service: string, place: string): Promise<unknown> {
  try {
    const answer = await fetch(`${service}&q=${place}`, { signal: AbortSignal.timeout(20_000) })
    if (answer.ok) return await answer.json()
  } catch {}
  throw new ServiceFault(502, 'The weather service isn’t responding.')
}
