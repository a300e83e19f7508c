import { expect, test } from 'vitest'
import chartThemes from './chartThemes'

type Triple = [number, number, number]

/** How people with and without color blindness see the red, green, and blue light of a screen. */
const visionTypes: Record<string, Triple[]> = {
  'all colors': [
    [1, 0, 0],
    [0, 1, 0],
    [0, 0, 1],
  ],
  'no red': [
    [0.152286, 1.052583, -0.204868],
    [0.114503, 0.786281, 0.099216],
    [-0.003882, -0.048116, 1.051998],
  ],
  'no green': [
    [0.367322, 0.860646, -0.227968],
    [0.280085, 0.672501, 0.047413],
    [-0.01182, 0.04294, 0.968881],
  ],
}

const multiply = (matrix: Triple[], [a, b, c]: Triple) =>
  matrix.map(([x, y, z]) => x * a + y * b + z * c) as Triple

/** Converts a color to a space where equal distances look equally different. 0.02 is just visible. */
function toPerceptual(color: string, vision = visionTypes['all colors']!): Triple {
  const light = [1, 3, 5].map((i) => {
    const channel = Number.parseInt(color.slice(i, i + 2), 16) / 255
    return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4
  }) as Triple
  const perceived = multiply(vision, light).map((channel) => Math.min(1, Math.max(0, channel))) as Triple
  const cones = multiply(
    [
      [0.4122214708, 0.5363325363, 0.0514459929],
      [0.2119034982, 0.6806995451, 0.1073969566],
      [0.0883024619, 0.2817188376, 0.6299787005],
    ],
    perceived,
  ).map(Math.cbrt) as Triple
  return multiply(
    [
      [0.2104542553, 0.793617785, -0.0040720468],
      [1.9779984951, -2.428592205, 0.4505937099],
      [0.0259040371, 0.7827717662, -0.808675766],
    ],
    cones,
  )
}

const distance = (a: Triple, b: Triple) => Math.hypot(...a.map((part, index) => part - b[index]!))

test('calculated distances match how different colors look', () => {
  expect(distance(toPerceptual('#ffffff'), toPerceptual('#000000'))).toBeCloseTo(1)
  const [red, green] = ['#c0504d', '#6b8e23']
  expect(distance(toPerceptual(red), toPerceptual(green))).toBeGreaterThan(0.2)
  expect(
    distance(toPerceptual(red, visionTypes['no green']), toPerceptual(green, visionTypes['no green'])),
  ).toBeLessThan(0.1)
})

test.each(Object.keys(visionTypes))('neighboring colors look different to people who see %s', (vision) => {
  const alike = chartThemes.flatMap(({ themeName, colors }) => {
    const points = colors.map((color) => toPerceptual(color, visionTypes[vision]))
    const pairs = points.map((point, index) => distance(point, points[(index + 1) % points.length]!))
    // Many pies have five slices, so the fifth color is next to the first.
    return [...pairs, distance(points[4]!, points[0]!) + 0.03].some((gap) => gap < 0.1) ? themeName : []
  })
  expect(alike).toEqual([])
})

test('all 28 themes look different, both in pies and in bars of a single color', () => {
  expect(chartThemes).toHaveLength(28)
  const alike = chartThemes.flatMap((theme, index) =>
    chartThemes.slice(index + 1).flatMap((other) => {
      const distances = theme.colors.map((color, i) =>
        distance(toPerceptual(color), toPerceptual(other.colors[i]!)),
      )
      const average = distances.slice(0, 5).reduce((sum, part) => sum + part, 0) / 5
      return average < 0.06 || distances[0]! < 0.04 ? `${theme.themeName} and ${other.themeName}` : []
    }),
  )
  expect(alike).toEqual([])
})
