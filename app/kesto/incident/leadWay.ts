import type Directions from 'corvane/controls/Directions'
import type { StopValue } from 'corvane/controls/directions/findStop'
import type BaseWidget from '../BaseWidget'
import Message from '../controls/Message'

interface DirectionsWidget extends BaseWidget {
  getDirectionsControl(): Promise<Directions>
}

let newest: StopValue[] | null = null

/** Shows directions in the application's widget for them. Only the last request counts. The user adds missing stops. */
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
