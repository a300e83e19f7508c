import { readCities } from '../../database/atlas'
import WorldGrid from './WorldGrid'

const step = 0.1
const [north, south] = [84, -60]
const width = Math.round(360 / step)
const height = Math.round((north - south) / step)
const kilometresOfDegree = 111.32
/** People per square kilometer in a town of average density. */
const usual = 3000

let made: WorldGrid | undefined

/** People per square kilometer. The population of each town is spread over the land around it. */
export default function population(): WorldGrid {
  return (made ??= spread())
}

function spread(): WorldGrid {
  const values = new Float32Array(width * height)
  for (const { population: people, loc } of readCities()) {
    const [longitude, latitude] = loc.coordinates
    if (people > 0 && latitude < north && latitude > south) add(values, people, longitude, latitude)
  }
  return new WorldGrid(values, width, north, step)
}

function add(values: Float32Array, people: number, longitude: number, latitude: number) {
  const reach = Math.max(7, 0.7 * Math.sqrt(people / usual))
  const rowSize = step * kilometresOfDegree
  const columnSize = rowSize * Math.cos((latitude * Math.PI) / 180)
  const [column, row] = [(longitude + 180) / step - 0.5, (north - latitude) / step - 0.5]
  const [across, down] = [(3 * reach) / columnSize, (3 * reach) / rowSize]
  const parts: [index: number, weight: number][] = []
  let sum = 0
  for (let y = Math.max(0, Math.ceil(row - down)); y <= Math.min(height - 1, row + down); y++) {
    for (let x = Math.ceil(column - across); x <= column + across; x++) {
      const distance = Math.hypot((x - column) * columnSize, (y - row) * rowSize) / reach
      const weight = Math.exp(-0.5 * distance ** 2)
      parts.push([y * width + ((x + width) % width), weight])
      sum += weight
    }
  }
  for (const [index, weight] of parts) values[index] += (people * weight) / sum / (rowSize * columnSize)
}
