import { setTimeout as wait } from 'node:timers/promises'
import { parentPort, Worker, workerData } from 'node:worker_threads'

const servicesPath = 'server/rest/services'
const worldEdge = 20037508.34
/** The services' sample town, in Web Mercator. */
const town = { x: -10764700, y: 4984600, radius: 2500 }
const plains = { x: -10700000, y: 4700000, radius: 1500000 }
const world = { x: 0, y: 2500000, radius: 9000000 }

/** The requests of a user who moves the map and clicks on it now and then. */
const requests = [tile, image, query, tile, tile, click, image, tile, query, tile]

/**
 * Returns how many milliseconds each response took, by type. Each reader sends one request at a time, and pauses for
 * `pause` milliseconds after each response.
 */
export default async function measureReaders(servicesUrl, { readers, seconds, pause = 0 }) {
  // Separate threads, so that sending requests doesn't slow down the services. One thread can't do it for 200 readers.
  const threads = Math.ceil(readers / 50)
  const results = await Promise.all(
    Array.from({ length: threads }, (_, index) => {
      const workerData = { servicesUrl, readers: readers / threads, seconds, pause, first: index * 1e6 }
      const worker = new Worker(new URL(import.meta.url), { workerData })
      return new Promise((resolve, reject) => worker.once('message', resolve).once('error', reject))
    }),
  )
  return Object.fromEntries(
    Object.keys(results[0]).map((kind) => [kind, results.flatMap((times) => times[kind])]),
  )
}

if (parentPort && workerData?.readers) parentPort.postMessage(await simulateReaders(workerData))

async function simulateReaders({ servicesUrl, readers, seconds, pause, first }) {
  const times = { tile: [], image: [], query: [], click: [] }
  const end = performance.now() + seconds * 1000
  // Each run looks at different locations.
  let number = first + (Date.now() % 1e7)
  await Promise.all(
    Array.from({ length: readers }, async (_, reader) => {
      for (let step = reader; performance.now() < end; step++) {
        const createPath = requests[step % requests.length]
        const start = performance.now()
        const response = await fetch(`${servicesUrl}/${servicesPath}/${createPath(number++)}`)
        const body = Buffer.from(await response.arrayBuffer())
        if (!response.ok || body.subarray(0, 9).includes('{"error"'))
          throw new Error(`${response.url}: ${body.toString().slice(0, 200)}`)
        if (performance.now() < end) times[createPath.name].push(performance.now() - start)
        if (pause) await wait(pause)
      }
    }),
  )
  return times
}

/** A view within a region, at different scales. */
function createView(number, { x, y, radius }) {
  const [east, north, near] = [Math.SQRT2, Math.E, Math.sqrt(3)].map((step) => ((number * step) % 1) * 2 - 1)
  const half = radius * 2 ** (-2 + near)
  const center = [x + east * (radius - half), y + north * (radius - half)]
  const box = [center[0] - half, center[1] - half * 0.625, center[0] + half, center[1] + half * 0.625]
  return { center, box: box.map((side) => side.toFixed(2)).join() }
}

function tile(number) {
  const level = 4 + (number % 9)
  const [x, y] = createView(number, level > 10 ? town : plains).center
  const size = (2 * worldEdge) / 2 ** level
  return `Light/MapServer/tile/${level}/${Math.floor((worldEdge - y) / size)}/${Math.floor((x + worldEdge) / size)}`
}

function image(number) {
  const [service, region] = [
    ['Planning/LandAndBuildings', town],
    ['UnitedStates', plains],
    ['World', world],
    ['Transportation/Traffic', town],
  ][number % 4]
  return `${service}/MapServer/export?f=image&format=png32&transparent=true&size=1280,800&bboxSR=102100&imageSR=102100&bbox=${createView(number, region).box}`
}

function query(number) {
  const [layer, region] = [
    ['Planning/LandAndBuildings/MapServer/3', town],
    ['UnitedStates/MapServer/1', plains],
    ['World/MapServer/0', world],
  ][number % 3]
  const { box } = createView(number, region)
  return `${layer}/query?f=json&outFields=*&resultRecordCount=200&outSR=102100&inSR=102100&geometryType=corvaneGeometryEnvelope&geometry=${box}`
}

function click(number) {
  const [service, region] = number % 2 ? ['Planning/LandAndBuildings', town] : ['UnitedStates', plains]
  const { box, center } = createView(number, region)
  return `${service}/MapServer/identify?f=json&layers=visible&tolerance=5&sr=102100&imageDisplay=1280,800,96&geometryType=corvaneGeometryPoint&geometry=${center}&mapExtent=${box}`
}
