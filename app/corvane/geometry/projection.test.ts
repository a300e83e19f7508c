import { expect, inject, it, vi } from 'vitest'
import SpatialReference from '../SpatialReference'
import GeometryService from '../tasks/GeometryService'
import ProjectParameters from '../tasks/ProjectParameters'
import { findTransformation, loadGrids } from './datumTransformations'
import Extent from './Extent'
import Multipoint from './Multipoint'
import { normalize } from './normalizeUtils'
import Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'
import { isLoaded, load, project } from './projection'

it('recognizes geographic systems and web Mercator by ID and by text', () => {
  for (const wkid of [4326, 4269, 4258, 104115, 7844, 4617])
    expect(new SpatialReference(wkid).isGeographic(), String(wkid)).toBe(true)
  for (const wkid of [102100, 3857, 25832, 2263, 102003])
    expect(new SpatialReference(wkid).isGeographic(), String(wkid)).toBe(false)
  expect(new SpatialReference({ wkid: 102100, latestWkid: 3857 }).isWebMercator()).toBe(true)
  const text = 'PROJCS["WGS_1984_Web_Mercator_Auxiliary_Sphere",GEOGCS["GCS_WGS_1984",DATUM["D_WGS_1984"]]]'
  expect(new SpatialReference(text).equals({ wkid: 3857 })).toBe(true)
})

it('projects like the geometry service', async () => {
  const service = new GeometryService(
    `${inject('services')}/server/rest/services/Utilities/Geometry/GeometryServer`,
  )
  const cases: [number, number, number][] = [
    [25832, 9, 50],
    [2263, -74, 40.7],
    [102003, -90, 40],
    [27700, -1, 52],
    [2193, 174, -41],
    [3413, 20, 80],
    // Old datums, which each region converts differently. Outside these regions, there is no conversion.
    [23030, -3, 40],
    [23030, -1, 53.5],
    [31467, 9, 50],
    [31467, 11.5, 53.8],
    [4267, -100, 45],
    [4267, -150, 62],
    [20790, -8, 38],
    [21097, 37, 1],
    [2042, -5, 2],
  ]
  for (const [wkid, longitude, latitude] of cases) {
    const reference = { wkid }
    await load(reference)
    const point = new Point(longitude, latitude)
    const parameters = new ProjectParameters()
    parameters.geometries = [point]
    parameters.outSR = reference
    const [expected] = (await service.project(parameters)) as [Point]
    const projected = project(point, reference)
    expect(Math.hypot(projected.x - expected.x, projected.y - expected.y), String(wkid)).toBeLessThan(0.02)
    expect(project(projected, { wkid: 4326 }).x).toBeCloseTo(longitude, 6)
  }
})

it('uses the next best conversion if a grid is missing', async () => {
  vi.spyOn(console, 'warn').mockReturnValueOnce()
  const box = { west: 5, south: 47, east: 15, north: 55 }
  const transformations = [
    { ...box, shift: 'MISSING' },
    { ...box, shift: '1,2,3' },
  ]
  await loadGrids(transformations)
  expect(findTransformation(transformations, [369, 50])).toMatchObject({ shift: '1,2,3' })
  expect(findTransformation(transformations, [-9, 50])).toBeUndefined()
})

it("accepts a definition as text, rejects unknown systems, and reports which system isn't loaded", async () => {
  expect(isLoaded({ wkid: 31466 })).toBe(false)
  expect(() => project(new Point(9, 50), { wkid: 31466 })).toThrow('31466 is not loaded')
  await expect(load({ wkid: 999999 })).rejects.toThrow('no coordinate system 999999')
  const wkt =
    'PROJCS["Own",GEOGCS["GCS_WGS_1984",DATUM["D_WGS_1984",SPHEROID["WGS_1984",6378137.0,298.257223563]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],PROJECTION["Transverse_Mercator"],PARAMETER["False_Easting",500000.0],PARAMETER["False_Northing",0.0],PARAMETER["Central_Meridian",9.0],PARAMETER["Scale_Factor",0.9996],PARAMETER["Latitude_Of_Origin",0.0],UNIT["Meter",1.0]]'
  await load({ wkt })
  expect(project(new Point(9, 50), { wkt })).toMatchObject({ x: 500000 })
})

it.each([
  [
    'an old datum',
    2100,
    [500_000, 4_200_000],
    'PROJCS["Greek_Grid",GEOGCS["GCS_GGRS_1987",DATUM["D_GGRS_1987",SPHEROID["GRS_1980",6378137.0,298.257222101]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],PROJECTION["Transverse_Mercator"],PARAMETER["False_Easting",500000.0],PARAMETER["False_Northing",0.0],PARAMETER["Central_Meridian",24.0],PARAMETER["Scale_Factor",0.9996],PARAMETER["Latitude_Of_Origin",0.0],UNIT["Meter",1.0]]',
  ],
  [
    'a renamed datum',
    3844,
    [500_000, 500_000],
    'PROJCS["Stereo_70",GEOGCS["GCS_Dealul_Piscului_1970",DATUM["D_Dealul_Piscului_1970",SPHEROID["Krasovsky_1940",6378245.0,298.3]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],PROJECTION["Double_Stereographic"],PARAMETER["False_Easting",500000.0],PARAMETER["False_Northing",500000.0],PARAMETER["Central_Meridian",25.0],PARAMETER["Scale_Factor",0.99975],PARAMETER["Latitude_Of_Origin",46.0],UNIT["Meter",1.0]]',
  ],
  [
    'coordinates that increase southward',
    2046,
    [55_131, 2_537_827],
    'PROJCS["Hartebeesthoek94_Lo15",GEOGCS["GCS_Hartebeesthoek_1994",DATUM["D_Hartebeesthoek_1994",SPHEROID["WGS_1984",6378137.0,298.257223563]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],PROJECTION["Transverse_Mercator_South_Orientated"],PARAMETER["latitude_of_origin",0.0],PARAMETER["central_meridian",15.0],PARAMETER["scale_factor",1.0],PARAMETER["false_easting",0.0],PARAMETER["false_northing",0.0],UNIT["Meter",1.0]]',
  ],
])(
  'a coordinate system gives the same locations whether it is defined by text or by its ID: %s',
  async (_, wkid, [x, y], wkt) => {
    await load({ wkt }, { wkid })
    const [byText, byNumber] = [{ wkt }, { wkid }].map((system) =>
      project(new Point(x!, y!, new SpatialReference(system)), { wkid: 4326 }),
    )
    expect(byText!.x).toBeCloseTo(byNumber!.x, 6)
    expect(byText!.y).toBeCloseTo(byNumber!.y, 6)
    expect(project(byText!, { wkt }).x).toBeCloseTo(x!, 2)
  },
)

it('keeps the extent of a country on both sides of the date line in one piece', async () => {
  await load({ wkid: 2193 })
  // New Zealand with the Chatham Islands.
  const { xmin, xmax } = project(new Extent(1_090_000, 4_740_000, 2_460_000, 6_200_000, 2193), { wkid: 4326 })
  expect([xmin > 160, xmax > 180, xmax < 190]).toEqual([true, true, true])
})

it('moves coordinates beyond the date line into the normal range', () => {
  expect(normalize(new Point(190, 5))).toMatchObject({ x: -170, y: 5 })
  expect(
    normalize(
      new Multipoint({
        points: [
          [190, 1],
          [-190, 2],
          [3, 3],
        ],
      }),
    ),
  ).toMatchObject({
    points: [
      [-170, 1],
      [170, 2],
      [3, 3],
    ],
  })
  expect(
    normalize(
      new Polyline({
        paths: [
          [
            [170, 0],
            [190, 10],
          ],
        ],
      }),
    ),
  ).toMatchObject({
    paths: [
      [
        [170, 0],
        [180, 5],
      ],
      [
        [-180, 5],
        [-170, 10],
      ],
    ],
  })
  const halves = normalize(new Extent(170, 0, 200, 10)) as Polygon
  expect(halves.rings.map((ring) => new Polygon({ rings: [ring] }).getExtent()!.toJson())).toMatchObject([
    { xmin: 170, xmax: 180 },
    { xmin: -180, xmax: -160 },
  ])
  expect(new Extent(-200, 0, -170, 10).normalize()).toMatchObject([
    { xmin: 160, xmax: 180 },
    { xmin: -180, xmax: -170 },
  ])
  const inside = new Extent(0, 0, 1, 1)
  expect(normalize(inside)).toBe(inside)
})
