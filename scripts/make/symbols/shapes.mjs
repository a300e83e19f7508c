// Shapes around the origin, about 20 wide and high. Users choose their colors.

const round = (value) => Number(value.toFixed(2))
const polygon = (points) => `M ${points.map(([x, y]) => `${round(x)},${round(y)}`).join(' L ')} Z`

/** The corners of a polygon inside a circle, starting at the top. With `inner`, it is a star. */
function corners(count, inner) {
  const steps = inner ? 2 * count : count
  return Array.from({ length: steps }, (_, i) => {
    const angle = (2 * Math.PI * i) / steps
    const radius = inner && i % 2 ? inner : 10
    return [radius * Math.sin(angle), -radius * Math.cos(angle)]
  })
}

function rotate(points, degrees) {
  const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)]
  return points.map(([x, y]) => [x * cos - y * sin, x * sin + y * cos])
}

const circle = (radius, sweep = 1) =>
  `M ${-radius},0 A ${radius},${radius} 0 1 ${sweep} ${radius},0 A ${radius},${radius} 0 1 ${sweep} ${-radius},0 Z`

export const shapes = {
  Circle: { style: 'Circle' },
  Square: { style: 'Square' },
  Diamond: { style: 'Diamond' },
  Triangle: { style: 'Triangle' },
  Cross: { style: 'Cross' },
  X: { style: 'X' },
  Ring: { path: `${circle(10)} ${circle(5.5, 0)}` },
  Target: { path: `${circle(10)} ${circle(7, 0)} ${circle(3.5)}` },
  'Inverted triangle': { path: 'M -10,-9 L 10,-9 L 0,9 Z' },
  Pentagon: { path: polygon(corners(5)) },
  Hexagon: { path: polygon(corners(6)) },
  Octagon: { path: polygon(rotate(corners(8), 22.5)) },
  'Rounded square': {
    path: 'M -5,-9 H 5 A 4,4 0 0 1 9,-5 V 5 A 4,4 0 0 1 5,9 H -5 A 4,4 0 0 1 -9,5 V -5 A 4,4 0 0 1 -5,-9 Z',
  },
  Plus: { path: 'M -3.5,-10 H 3.5 V -3.5 H 10 V 3.5 H 3.5 V 10 H -3.5 V 3.5 H -10 V -3.5 H -3.5 Z' },
  'Half circle': { path: 'M -10,5 A 10,10 0 0 1 10,5 Z' },
  Crescent: { path: 'M 4,-9 A 9.5,9.5 0 1 0 4,9 A 10.5,10.5 0 0 1 4,-9 Z' },
  'Four-pointed star': { path: polygon(corners(4, 4)) },
  Star: { path: polygon(corners(5, 4.2)) },
  'Six-pointed star': { path: polygon(corners(6, 5.5)) },
  'Eight-pointed star': { path: polygon(corners(8, 6)) },
  Heart: {
    path: 'M 0,9 C -7,4 -10,0 -10,-4 A 5.2,5.2 0 0 1 0,-6 A 5.2,5.2 0 0 1 10,-4 C 10,0 7,4 0,9 Z',
  },
  Drop: { path: 'M 0,-10 C 4,-4 7,-1 7,3 A 7,7 0 0 1 -7,3 C -7,-1 -4,-4 0,-10 Z' },
  Shield: { path: 'M 0,-10 L 8.5,-7 V 0 C 8.5,5 5,8 0,10 C -5,8 -8.5,5 -8.5,0 V -7 Z' },
  House: { path: 'M 0,-10 L 10,-1 H 7 V 9 H -7 V -1 H -10 Z' },
}

const arrow = [
  [0, -10],
  [8, -1],
  [3, -1],
  [3, 10],
  [-3, 10],
  [-3, -1],
  [-8, -1],
]
const pointer = [
  [0, -10],
  [7.5, 9],
  [0, 4.5],
  [-7.5, 9],
]
const chevron = [
  [0, -8],
  [10, 2],
  [10, 8],
  [0, -2],
  [-10, 8],
  [-10, 2],
]
const doubleArrow = [
  [0, -10],
  [7, -3],
  [2.5, -3],
  [2.5, 3],
  [7, 3],
  [0, 10],
  [-7, 3],
  [-2.5, 3],
  [-2.5, -3],
  [-7, -3],
]
const fourArrows = [0, 90, 180, 270].flatMap((degrees) =>
  rotate(
    [
      [-2, -2],
      [-2, -6],
      [-5, -6],
      [0, -10],
      [5, -6],
      [2, -6],
    ],
    degrees,
  ),
)

const directions = ['north', 'northeast', 'east', 'southeast', 'south', 'southwest', 'west', 'northwest']
const inAllDirections = (name, points) =>
  directions.map((direction, i) => [`${name} ${direction}`, { path: polygon(rotate(points, i * 45)) }])

export const arrows = {
  ...Object.fromEntries([
    ...inAllDirections('Arrow', arrow),
    ...inAllDirections('Pointer', pointer),
    ...inAllDirections('Chevron', chevron),
  ]),
  'North and south': { path: polygon(doubleArrow) },
  'East and west': { path: polygon(rotate(doubleArrow, 90)) },
  'Northeast and southwest': { path: polygon(rotate(doubleArrow, 45)) },
  'Northwest and southeast': { path: polygon(rotate(doubleArrow, -45)) },
  'All directions': { path: polygon(fourArrows) },
  'Turn left': { path: 'M 7,10 V -1 A 5,5 0 0 0 2,-6 H -3 V -10 L -10,-3.5 L -3,3 V -1 H 2 V 10 Z' },
  'Turn right': { path: 'M -7,10 V -1 A 5,5 0 0 1 -2,-6 H 3 V -10 L 10,-3.5 L 3,3 V -1 H -2 V 10 Z' },
  'U-turn': {
    path: 'M 9,10 V -2 A 7.5,7.5 0 0 0 -6,-2 V 2 H -10 L -3.5,9 L 3,2 H -1 V -2 A 2.5,2.5 0 0 1 4,-2 V 10 Z',
  },
}
