const runs = 20
/** The town's extent. The stops can be anywhere in it. */
const town = { west: -96.7305, south: 40.798, east: -96.6747, north: 40.8292 }

/** Measures how many milliseconds a route across the whole town takes, and one with twenty stops in the best order. */
export default async function measureRoutes(servicesUrl) {
  const service = `${servicesUrl}/server/rest/services/Transportation/Route/NAServer/Route_World/solve`
  const measureRoute = async (stops, parameters) => {
    const body = new URLSearchParams({ f: 'json', stops: stops.map(String).join(';'), ...parameters })
    const start = performance.now()
    const response = await (await fetch(service, { method: 'POST', body })).json()
    if (!response.directions) throw new Error(`There is no route: ${JSON.stringify(response)}`)
    return performance.now() - start
  }
  // The stops of each run are spread over the town. They are the same whenever the benchmark runs.
  const createStops = (run) =>
    Array.from({ length: 20 }, (_, index) => {
      const [east, north] = [Math.SQRT2, Math.E].map((step) => ((run * 20 + index) * step) % 1)
      return [town.west + east * (town.east - town.west), town.south + north * (town.north - town.south)]
    })
  const across = [
    [town.west, town.south],
    [town.east, town.north],
  ]
  await measureRoute(across)
  const times = { across: [], ordered: [] }
  for (let run = 0; run < runs; run++) {
    times.across.push(await measureRoute(run % 2 ? across : across.toReversed()))
    times.ordered.push(await measureRoute(createStops(run), { findBestSequence: true }))
  }
  return times
}
