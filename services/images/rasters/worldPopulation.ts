import { readCities } from '../../database/atlas'
import WorldGrid from './WorldGrid'

const step = 0.1
const [north, south] = [84, -60]
const width = Math.round(360 / step)
const height = Math.round((north - south) / step)
const kilometersPerDegree = 111.32
/** People per square kilometer in a town of average density. */
const averageDensity = 3000

let cachedGrid: WorldGrid | undefined

/** People per square kilometer. The population of each town is spread over the land around it. */
export default function worldPopulation(): WorldGrid {
  return (cachedGrid ??= createGrid())
}

function createGrid(): WorldGrid {
  const values = new Float32Array(width * height)
  for (const { population: people, loc } of readCities()) {
    const [longitude, latitude] = loc.coordinates
    if (people > 0 && latitude < north && latitude > south) addTown(values, people, longitude, latitude)
  }
  return new WorldGrid(values, width, north, step)
}

function addTown(values: Float32Array, people: number, longitude: number, latitude: number) {
  const radius = Math.max(7, 0.7 * Math.sqrt(people / averageDensity))
  const rowSize = step * kilometersPerDegree
  const columnSize = rowSize * Math.cos((latitude * Math.PI) / 180)
  const [column, row] = [(longitude + 180) / step - 0.5, (north - latitude) / step - 0.5]
  const [columnRadius, rowRadius] = [(3 * radius) / columnSize, (3 * radius) / rowSize]
  const cells: [index: number, weight: number][] = []
  let sum = 0
  for (let y = Math.max(0, Math.ceil(row - rowRadius)); y <= Math.min(height - 1, row + rowRadius); y++) {
    for (let x = Math.ceil(column - columnRadius); x <= column + columnRadius; x++) {
      const distance = Math.hypot((x - column) * columnSize, (y - row) * rowSize) / radius
      const weight = Math.exp(-0.5 * distance ** 2)
      cells.push([y * width + ((x + width) % width), weight])
      sum += weight
    }
  }
  for (const [index, weight] of cells) values[index] += (people * weight) / sum / (rowSize * columnSize)
}
