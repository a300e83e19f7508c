import { setTimeout as wait } from 'node:timers/promises'
import { parentPort, Worker, workerData } from 'node:worker_threads'

const rest = 'server/rest/services'
const edge = 20037508.34
/** The services' sample town, in Web Mercator. */
const town = { x: -10764700, y: 4984600, reach: 2500 }
const plains = { x: -10700000, y: 4700000, reach: 1500000 }
const world = { x: 0, y: 2500000, reach: 9000000 }

/** The requests of a user who moves the map and clicks on it now and then. */
const questions = [tile, picture, query, tile, tile, click, picture, tile, query, tile]

/**
 * Returns how many milliseconds each response took, by type. Each reader sends one request at a time, and pauses for
 * `pause` milliseconds after each response.
 */
export default async function measureReaders(address, { readers, seconds, pause = 0 }) {
  // Separate threads, so that sending requests doesn't slow down the services. One thread can't do it for 200 readers.
  const threads = Math.ceil(readers / 50)
  const found = await Promise.all(
    Array.from({ length: threads }, (_, index) => {
      const workerData = { address, readers: readers / threads, seconds, pause, first: index * 1e6 }
      const worker = new Worker(new URL(import.meta.url), { workerData })
      return new Promise((resolve, reject) => worker.once('message', resolve).once('error', reject))
    }),
  )
  return Object.fromEntries(
    Object.keys(found[0]).map((kind) => [kind, found.flatMap((times) => times[kind])]),
  )
}

if (parentPort && workerData?.readers) parentPort.postMessage(await read(workerData))

async function read({ address, readers, seconds, pause, first }) {
  const times = { tile: [], picture: [], query: [], click: [] }
  const end = performance.now() + seconds * 1000
  // Each run looks at different places.
  let number = first + (Date.now() % 1e7)
  await Promise.all(
    Array.from({ length: readers }, async (_, reader) => {
      for (let turn = reader; performance.now() < end; turn++) {
        const ask = questions[turn % questions.length]
        const start = performance.now()
        const response = await fetch(`${address}/${rest}/${ask(number++)}`)
        const answer = Buffer.from(await response.arrayBuffer())
        if (!response.ok || answer.subarray(0, 9).includes('{"error"'))
          throw new Error(`${response.url}: ${answer.toString().slice(0, 200)}`)
        if (performance.now() < end) times[ask.name].push(performance.now() - start)
        if (pause) await wait(pause)
      }
    }),
  )
  return times
}

/** A view within a region, at different scales. */
function viewOf(number, { x, y, reach }) {
  const [east, north, near] = [Math.SQRT2, Math.E, Math.sqrt(3)].map((step) => ((number * step) % 1) * 2 - 1)
  const half = reach * 2 ** (-2 + near)
  const middle = [x + east * (reach - half), y + north * (reach - half)]
  const box = [middle[0] - half, middle[1] - half * 0.625, middle[0] + half, middle[1] + half * 0.625]
  return { middle, box: box.map((side) => side.toFixed(2)).join() }
}

function tile(number) {
  const level = 4 + (number % 9)
  const [x, y] = viewOf(number, level > 10 ? town : plains).middle
  const size = (2 * edge) / 2 ** level
  return `Light/MapServer/tile/${level}/${Math.floor((edge - y) / size)}/${Math.floor((x + edge) / size)}`
}

function picture(number) {
  const [service, region] = [
    ['Planning/LandAndBuildings', town],
    ['UnitedStates', plains],
    ['World', world],
    ['Transportation/Traffic', town],
  ][number % 4]
  return `${service}/MapServer/export?f=image&format=png32&transparent=true&size=1280,800&bboxSR=102100&imageSR=102100&bbox=${viewOf(number, region).box}`
}

function query(number) {
  const [layer, region] = [
    ['Planning/LandAndBuildings/MapServer/3', town],
    ['UnitedStates/MapServer/1', plains],
    ['World/MapServer/0', world],
  ][number % 3]
  const { box } = viewOf(number, region)
  return `${layer}/query?f=json&outFields=*&resultRecordCount=200&outSR=102100&inSR=102100&geometryType=corvaneGeometryEnvelope&geometry=${box}`
}

function click(number) {
  const [service, region] = number % 2 ? ['Planning/LandAndBuildings', town] : ['UnitedStates', plains]
  const { box, middle } = viewOf(number, region)
  return `${service}/MapServer/identify?f=json&layers=visible&tolerance=5&sr=102100&imageDisplay=1280,800,96&geometryType=corvaneGeometryPoint&geometry=${middle}&mapExtent=${box}`
}
