const runs = 20
/** The town reaches from corner to corner; the stops lie anywhere in it. */
const town = { west: -96.7305, south: 40.798, east: -96.6747, north: 40.8292 }

/** Milliseconds for a route over the whole town, and for twenty stops in their best order. */
export default async function measureRoutes(address) {
  const service = `${address}/server/rest/services/Transportation/Route/NAServer/Route_World/solve`
  const ask = async (stops, parameters) => {
    const body = new URLSearchParams({ f: 'json', stops: stops.map(String).join(';'), ...parameters })
    const start = performance.now()
    const answer = await (await fetch(service, { method: 'POST', body })).json()
    if (!answer.directions) throw new Error(`There is no route: ${JSON.stringify(answer)}`)
    return performance.now() - start
  }
  // Each of them another town's worth of places, and the same at every run.
  const stopsOf = (run) =>
    Array.from({ length: 20 }, (_, index) => {
      const [east, north] = [Math.SQRT2, Math.E].map((step) => ((run * 20 + index) * step) % 1)
      return [town.west + east * (town.east - town.west), town.south + north * (town.north - town.south)]
    })
  const across = [
    [town.west, town.south],
    [town.east, town.north],
  ]
  await ask(across)
  const times = { across: [], ordered: [] }
  for (let run = 0; run < runs; run++) {
    times.across.push(await ask(run % 2 ? across : across.toReversed()))
    times.ordered.push(await ask(stopsOf(run), { findBestSequence: true }))
  }
  return times
}
