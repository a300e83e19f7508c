/** The box around points, or around the whole world in Web Mercator if there are none. */
export default function boundsOf(points: number[][]) {
  const bounds = { xmin: Infinity, ymin: Infinity, xmax: -Infinity, ymax: -Infinity }
  for (const [x, y] of points) {
    bounds.xmin = Math.min(bounds.xmin, x)
    bounds.ymin = Math.min(bounds.ymin, y)
    bounds.xmax = Math.max(bounds.xmax, x)
    bounds.ymax = Math.max(bounds.ymax, y)
  }
  return Number.isFinite(bounds.xmin) ? bounds : { xmin: -2e7, ymin: -2e7, xmax: 2e7, ymax: 2e7 }
}
