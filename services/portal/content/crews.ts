import { marker, simple } from '../../catalog/symbols'
import { date, objectId, text } from '../../database/fields'
import { toDegrees } from '../../database/town'

const fields = [objectId, text('NAME', 'Name', 60), text('TASK', 'Task', 60), date('SEEN', 'Last seen')]

/** Where each crew works, in meters from the center of the town. */
const crews: [name: string, task: string, east: number, north: number][] = [
  ['Crew 1', 'Street lamps', -1150, 820],
  ['Crew 2', 'Potholes', 420, 610],
  ['Crew 3', 'Trees', -380, -540],
  ['Crew 4', 'Potholes', 1020, -330],
  ['Crew 5', 'Signals', 140, 60],
  ['Crew 6', 'Water main', -760, 130],
  ['Crew 7', 'Graffiti', 690, -980],
]
const minute = 60_000

/** A feature collection that changes every minute: crews on their rounds, without those on a break. */
export default function crewsAt(time: number) {
  const currentMinute = Math.floor(time / minute)
  const spatialReference = { wkid: 4326 }
  const onDuty = crews.filter((_, index) => (currentMinute + index) % crews.length > 1)
  return {
    layers: [
      {
        layerDefinition: {
          name: 'Crews',
          type: 'Feature Layer',
          geometryType: 'corvaneGeometryPoint',
          objectIdField: 'OBJECTID',
          displayField: 'NAME',
          fields,
          drawingInfo: { renderer: simple(marker([20, 110, 160, 255], 12, [255, 255, 255, 255], 2), 'Crew') },
        },
        featureSet: {
          geometryType: 'corvaneGeometryPoint',
          spatialReference,
          features: onDuty.map(([name, task, east, north], index) => {
            const [x, y] = toDegrees(
              east + 90 * Math.sin(currentMinute + index),
              north + 90 * Math.cos(currentMinute + index),
            )
            return {
              attributes: { OBJECTID: index + 1, NAME: name, TASK: task, SEEN: currentMinute * minute },
              geometry: { x, y, spatialReference },
            }
          }),
        },
      },
    ],
  }
}
