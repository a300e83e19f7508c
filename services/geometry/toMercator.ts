/** Converts degrees to Web Mercator. Latitudes are limited, because the poles would be at infinity. */
export default function toMercator([longitude, latitude]: number[]): [number, number] {
  const earthRadius = 6378137
  const angle = (Math.max(-89.99, Math.min(89.99, latitude)) * Math.PI) / 180
  return [
    (longitude * Math.PI * earthRadius) / 180,
    earthRadius * Math.log(Math.tan(Math.PI / 4 + angle / 2)),
  ]
}
