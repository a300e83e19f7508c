import weatherAt from './weatherAt'

const hour = 3_600_000
const days = 5
const windDirections = 'N NNE NE ENE E ESE SE SSE S SSW SW WSW W WNW NW NNW'.split(' ')

/** The current weather and a five-day forecast, in local time and in the format of common weather services. */
export default function report(latitude: number, longitude: number, time: number) {
  const now = time + Math.round(longitude / 15) * hour
  const weatherAtTime = (moment: number) => weatherAt(latitude, longitude, moment)
  const { code, description, fahrenheit, windFrom, milesPerHour } = weatherAtTime(now)
  const today = now - (now % (24 * hour))
  return {
    data: {
      notice: 'Fictional, for testing only.',
      current_condition: [
        {
          localObsDateTime: timeText(now),
          temp_F: String(fahrenheit),
          weatherCode: code,
          weatherDesc: [{ value: description }],
          winddir16Point: windDirections[Math.round(windFrom / 22.5) % 16],
          windspeedMiles: String(milesPerHour),
        },
      ],
      weather: Array.from({ length: days }, (_, day) => dayReport(today + day * 24 * hour, weatherAtTime)),
    },
  }
}

/** Older clients read a day's own `weatherCode`, newer ones the hourly one. The names of temperatures differ, too. */
function dayReport(start: number, weatherAtTime: (moment: number) => ReturnType<typeof weatherAt>) {
  const temperatures = Array.from(
    { length: 24 },
    (_, index) => weatherAtTime(start + index * hour).fahrenheit,
  )
  const [highest, lowest] = [String(Math.max(...temperatures)), String(Math.min(...temperatures))]
  const { code, description } = weatherAtTime(start + 14 * hour)
  const condition = { weatherCode: code, weatherDesc: [{ value: description }] }
  return {
    date: new Date(start).toISOString().slice(0, 10),
    tempMaxF: highest,
    tempMinF: lowest,
    maxtempF: highest,
    mintempF: lowest,
    ...condition,
    hourly: [{ time: '1400', ...condition }],
  }
}

/** Such as "2026-05-01 03:20 PM"; midnight is 12 AM. */
function timeText(time: number): string {
  const text = new Date(time).toISOString()
  const hours = Number(text.slice(11, 13))
  return `${text.slice(0, 10)} ${String(hours % 12 || 12).padStart(2, '0')}:${text.slice(14, 16)} ${hours < 12 ? 'AM' : 'PM'}`
}
