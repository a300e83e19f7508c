import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import type { AerialImage, Flight } from '../../database/tables/aerial_pictures'
import trees from '../../database/tables/trees'
import { createStreets, Random, toMeters } from '../../database/town'
import { blocksIn, type PlacedBuilding, roadWidths, storyHeight } from './town'

/** How much of each kind of light a material reflects. */
type Material = [red: number, green: number, blue: number, infrared: number]

const summer = {
  field: [146, 158, 96, 170],
  lawn: [104, 132, 76, 190],
  park: [88, 124, 66, 200],
  tree: [58, 92, 48, 210],
} satisfies Record<string, Material>
const autumn = {
  field: [176, 160, 118, 128],
  lawn: [136, 136, 92, 150],
  park: [134, 128, 80, 150],
  tree: [150, 98, 50, 160],
} satisfies Record<string, Material>
const asphalt: Material = [104, 106, 110, 70]
const pavement: Material = [176, 174, 168, 120]
const yard: Material = [154, 152, 146, 104]
const roofs: Record<string, Material[]> = {
  flat: [
    [208, 208, 204, 140],
    [176, 178, 182, 120],
    [138, 140, 146, 98],
    [222, 218, 206, 150],
  ],
  pitched: [
    [138, 84, 66, 110],
    [112, 96, 88, 94],
    [90, 92, 98, 80],
    [158, 116, 88, 124],
  ],
}

/**
 * How many meters to the east and north a roof is offset in the image, for each meter of its height. `shadowOf` returns
 * the same for its shadow.
 */
export function leanOf({ offNadir, leanAzimuth }: Flight): [number, number] {
  return offsetTowards(leanAzimuth, Math.tan((offNadir * Math.PI) / 180))
}

export function shadowOf({ sunElevation, sunAzimuth }: Flight): [number, number] {
  return offsetTowards(sunAzimuth + 180, 1 / Math.tan((sunElevation * Math.PI) / 180))
}

function offsetTowards(azimuth: number, length: number): [number, number] {
  const angle = (azimuth * Math.PI) / 180
  return [Math.sin(angle) * length, Math.cos(angle) * length]
}

interface Tree {
  east: number
  north: number
  size: number
}

let cachedTrees: Tree[] | undefined

function allTrees(): Tree[] {
  if (cachedTrees) return cachedTrees
  cachedTrees = []
  for (const { geometry, attributes } of trees.records()) {
    const [east, north] = toMeters(geometry!.coordinates as number[])
    cachedTrees.push({ east, north, size: Number(attributes.HEIGHT_M) })
  }
  return cachedTrees
}

/** Draws the aerial image of a flight, as bytes of red, green, blue, and infrared. */
export default function paintTown(image: AerialImage, width: number, height: number): Uint8Array {
  const visible = draw(
    image,
    width,
    height,
    ([red, green, blue], light) => `rgb(${red * light} ${green * light} ${blue * light})`,
  )
  const infrared = draw(
    image,
    width,
    height,
    ([, , , infraredLight], light) =>
      `rgb(${infraredLight * light} ${infraredLight * light} ${infraredLight * light})`,
  )
  // Add noise, because no two patches of ground look the same.
  let seed = image.id * 7919
  for (let i = 0; i < visible.length; i += 4) {
    seed = (Math.imul(seed, 1664525) + 1013904223) | 0
    const grain = (seed >>> 28) - 7.5
    for (let band = 0; band < 3; band++) visible[i + band] += grain
    visible[i + 3] = infrared[i] + grain
  }
  return new Uint8Array(visible.buffer, visible.byteOffset, visible.length)
}

type ToColor = (material: Material, light: number) => string

function draw(image: AerialImage, width: number, height: number, toColor: ToColor): Uint8ClampedArray {
  const { flight, west, south } = image
  const [east, north] = [west + image.width, south + image.height]
  const context = createCanvas(width, height).getContext('2d')
  context.setTransform(width / image.width, 0, 0, -height / image.height, 0, height)
  context.translate(-west, -south)
  const vegetation = new Date(flight.taken).getUTCMonth() < 9 ? summer : autumn
  const setFill = (material: Material, light = 1) => {
    context.fillStyle = toColor(material, light)
  }
  setFill(vegetation.field)
  context.fillRect(west, south, image.width, image.height)

  const nearbyBlocks = [...blocksIn([west - 60, south - 60, east + 60, north + 60])]
  for (const { block } of nearbyBlocks) {
    const isGreen = block.zone.startsWith('R')
    setFill(block.zone === 'P' ? vegetation.park : isGreen ? vegetation.lawn : yard)
    context.fillRect(block.west, block.south, 120.5, 120.5)
  }
  for (const [margin, material] of [
    [4, pavement],
    [0, asphalt],
  ] as const) {
    for (const { kind, from, to } of createStreets()) {
      const halfWidth = (roadWidths[kind] + margin) / 2
      setFill(material)
      context.fillRect(
        from[0] - halfWidth,
        from[1] - halfWidth,
        to[0] - from[0] + 2 * halfWidth,
        to[1] - from[1] + 2 * halfWidth,
      )
    }
  }
  const houses = nearbyBlocks
    .flatMap((entry) => entry.houses)
    .filter(({ building }) => building.built <= flight.year)
  const visibleTrees = allTrees().filter(
    (tree) =>
      tree.east > west - 20 && tree.east < east + 20 && tree.north > south - 20 && tree.north < north + 20,
  )
  const parkTrees = nearbyBlocks
    .filter(({ block }) => block.zone === 'P')
    .flatMap(({ block }) => createGrove(block))
  drawShadows(context, houses, [...visibleTrees, ...parkTrees], shadowOf(flight))
  const random = new Random(image.id)
  for (const { east: x, north: y, size } of [...visibleTrees, ...parkTrees]) {
    setFill(vegetation.tree, random.between(0.8, 1.2))
    fillCircle(context, x, y, size * 0.28)
  }
  drawHouses(context, houses, leanOf(flight), setFill)
  return context.getImageData(0, 0, width, height).data
}

function createGrove({
  column,
  row,
  west,
  south,
}: {
  column: number
  row: number
  west: number
  south: number
}): Tree[] {
  const random = new Random(column * 100 + row)
  return Array.from({ length: 45 }, () => ({
    east: west + random.between(16, 104),
    north: south + random.between(16, 104),
    size: random.between(6, 18),
  }))
}

function drawShadows(
  context: SKRSContext2D,
  houses: PlacedBuilding[],
  treesInView: Tree[],
  [x, y]: [number, number],
): void {
  // All shadows are drawn as one shape, so that they don't get darker where they overlap.
  context.beginPath()
  for (const house of houses) {
    const height = house.building.stories * storyHeight
    sweep(context, house, x * height, y * height)
  }
  for (const { east, north, size } of treesInView) {
    const radius = size * 0.26
    context.moveTo(east + x * size * 0.6 + radius, north + y * size * 0.6)
    context.arc(east + x * size * 0.6, north + y * size * 0.6, radius, 0, 2 * Math.PI)
  }
  context.fillStyle = 'rgb(10 14 30 / 0.5)'
  context.fill()
}

function drawHouses(
  context: SKRSContext2D,
  houses: PlacedBuilding[],
  [x, y]: [number, number],
  setFill: (material: Material, light?: number) => void,
): void {
  // Buildings that lean over their neighbors are drawn later, to hide them.
  const sorted = [...houses].sort((a, b) => (b.west - a.west) * x + (b.south - a.south) * y)
  for (const house of sorted) {
    const { stories, number, lot } = house.building
    const [dx, dy] = [x * stories * storyHeight, y * stories * storyHeight]
    const materials = roofs[lot.zone.startsWith('R') ? 'pitched' : 'flat']
    const roof = materials[number % materials.length]
    setFill(roof, 0.62)
    context.beginPath()
    sweep(context, house, dx, dy)
    context.fill()
    const light = 0.92 + (number % 7) * 0.025
    setFill(roof, light)
    context.fillRect(house.west + dx, house.south + dy, house.width, house.height)
    if (materials === roofs.flat) continue
    // The side of the roof that faces away from the sun.
    setFill(roof, light * 0.82)
    context.fillRect(house.west + dx, house.south + dy + house.height / 2, house.width, house.height / 2)
  }
}

/** Adds the area that a rectangle covers when it moves along a line. */
function sweep(
  context: SKRSContext2D,
  { west, south, width, height }: PlacedBuilding,
  dx: number,
  dy: number,
): void {
  const corners = [
    [west, south],
    [west + width, south],
    [west + width, south + height],
    [west, south + height],
  ]
  const first = dy >= 0 ? (dx >= 0 ? 0 : 1) : dx >= 0 ? 3 : 2
  const cornerAt = (index: number, isMoved: boolean) => {
    const [x, y] = corners[(first + index) % 4]
    return isMoved ? ([x + dx, y + dy] as const) : ([x, y] as const)
  }
  context.moveTo(...cornerAt(0, false))
  for (const point of [
    cornerAt(1, false),
    cornerAt(1, true),
    cornerAt(2, true),
    cornerAt(3, true),
    cornerAt(3, false),
  ])
    context.lineTo(...point)
  context.closePath()
}

function fillCircle(context: SKRSContext2D, x: number, y: number, radius: number): void {
  context.beginPath()
  context.arc(x, y, radius, 0, 2 * Math.PI)
  context.fill()
}
