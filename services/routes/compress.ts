/**
 * Encodes a line as a short text of signed numbers in base 32: first the factor that turns coordinates into whole
 * numbers, then the steps from point to point, starting at zero.
 */
export default function compress(points: number[][], factor: number): string {
  let [lastX, lastY] = [0, 0]
  const steps = points.flatMap(([x, y]) => {
    const [roundedX, roundedY] = [Math.round(x * factor), Math.round(y * factor)]
    const step = [roundedX - lastX, roundedY - lastY]
    ;[lastX, lastY] = [roundedX, roundedY]
    return step
  })
  return [factor, ...steps].map((number) => (number < 0 ? '' : '+') + number.toString(32)).join('')
}
