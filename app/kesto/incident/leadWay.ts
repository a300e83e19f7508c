import type Directions from 'corvane/controls/Directions'
import type { StopValue } from 'corvane/controls/directions/findStop'
import type BaseWidget from '../BaseWidget'
import Message from '../controls/Message'

interface DirectionsWidget extends BaseWidget {
  getDirectionsControl(): Promise<Directions>
}

let newest: StopValue[] | null = null

/** Has the application's directions find a way; only the last wish counts. A stop that is missing is left to the user. */
export default async function leadWay(opening: Promise<BaseWidget>, stops: StopValue[]): Promise<void> {
  newest = stops
  try {
    const control = await ((await opening) as DirectionsWidget).getDirectionsControl()
    if (stops !== newest) return
    await control.updateStops(stops)
    if (stops.every(Boolean)) await control.getDirections()
  } catch (error) {
    console.error(error)
    if (stops === newest) new Message({ text: (error as Error).message })
  }
}
