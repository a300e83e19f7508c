type Colour = [red: number, green: number, blue: number, alpha: number]

/** From so many people on; colours in between are blended. */
export const classes: [from: number, colour: Colour][] = [
  [0.3, [255, 247, 200, 0]],
  [5, [254, 224, 140, 165]],
  [25, [253, 174, 80, 205]],
  [100, [238, 110, 65, 225]],
  [400, [196, 48, 84, 238]],
  [1500, [120, 22, 108, 248]],
  [6000, [44, 8, 84, 255]],
]

const steps = classes.map(([from]) => Math.log(from))

/** Writes the colour of a value at `index` of a picture's bytes; `light` is 1 on even ground. */
export function paint(bytes: Uint8ClampedArray, index: number, value: number, light: number) {
  const height = Math.log(value)
  if (!(height > steps[0])) return
  let next = steps.findIndex((step) => step > height)
  if (next < 0) next = steps.length - 1
  const [lower, upper] = [classes[next - 1][1], classes[next][1]]
  const part = Math.min(1, (height - steps[next - 1]) / (steps[next] - steps[next - 1]))
  for (let band = 0; band < 3; band++)
    bytes[index + band] = (lower[band] + (upper[band] - lower[band]) * part) * light
  bytes[index + 3] = lower[3] + (upper[3] - lower[3]) * part
}
