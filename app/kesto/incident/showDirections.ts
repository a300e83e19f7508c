import type Directions from 'corvane/controls/Directions'
import type { StopValue } from 'corvane/controls/directions/findStop'
import type BaseWidget from '../BaseWidget'
import Message from '../controls/Message'

interface DirectionsWidget extends BaseWidget {
  getDirectionsControl(): Promise<Directions>
}

let latestStops: StopValue[] | null = null

/** Shows directions in the application's widget for them. Only the last request counts. The user adds missing stops. */
export default async function showDirections(
  widgetPromise: Promise<BaseWidget>,
  stops: StopValue[],
): Promise<void> {
  latestStops = stops
  try {
    const control = await ((await widgetPromise) as DirectionsWidget).getDirectionsControl()
    if (stops !== latestStops) return
    await control.updateStops(stops)
    if (stops.every(Boolean)) await control.getDirections()
  } catch (error) {
    console.error(error)
    if (stops === latestStops) new Message({ text: (error as Error).message })
  }
}
