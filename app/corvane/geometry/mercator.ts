/** The radius of web Mercator's sphere in meters. */
export const earthRadius = 6378137

/** In web Mercator, the poles are infinitely far away, but descriptions often specify a latitude of 90. */
export const maxLatitude = 89.99999

export function longitudeOf(x: number): number {
  return (x / earthRadius) * (180 / Math.PI)
}

export function latitudeOf(y: number): number {
  return (Math.PI / 2 - 2 * Math.atan(Math.exp(-y / earthRadius))) * (180 / Math.PI)
}

export function mercatorX(longitude: number): number {
  return longitude * (Math.PI / 180) * earthRadius
}

export function mercatorY(latitude: number): number {
  const clamped = Math.max(-maxLatitude, Math.min(maxLatitude, latitude))
  const sine = Math.sin(clamped * (Math.PI / 180))
  return (earthRadius / 2) * Math.log((1 + sine) / (1 - sine))
}
