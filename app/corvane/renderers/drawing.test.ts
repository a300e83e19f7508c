/*
 * Draws layers on a real map and checks the painted pixels or the order of elements in the page.
 * Each test calls `show`, which stores the map in the shared `map` variable, adds a layer and
 * waits until it is drawn. The helpers then read that map, and `afterEach` destroys it. Positions
 * are given in page pixels, which `point` turns into map meters, and snapshots are read at the
 * map's pixel ratio. Where a change may be drawn only after the call returns, the checks poll.
 */
import { afterEach, expect, it, vi } from 'vitest'
import Extent from '../geometry/Extent'
import Point from '../geometry/Point'
import Polygon from '../geometry/Polygon'
import Rect from '../geometry/Rect'
import Graphic, { type Attributes } from '../graphic'
import { plainMap, waitUntilDrawn } from '../layers/drawing/plainMap.fixture'
import FeatureLayer from '../layers/FeatureLayer'
import type { LayerDefinitionJSON } from '../layers/features/description'
import GraphicsLayer from '../layers/GraphicsLayer'
import type LabelClassJSON from '../layers/labels/LabelClassJSON'
import type CorvaneMap from '../map'
import takeSnapshot from '../map/takeSnapshot'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import TextSymbol from '../symbols/TextSymbol'
import type { RendererJSON } from './Renderer'

const mercator = { wkid: 102100 }
/**
 * A test has to call `show` before it ends, because the cleanup destroys the map that is stored
 * here.
 */
let map: CorvaneMap
afterEach(() => {
  map.destroy()
  map.container.remove()
})

/** Shows features on a map of 400 by 300 pixels, at 1 kilometer per pixel. */
async function show(
  renderer: RendererJSON,
  features: Graphic[],
  definition: LayerDefinitionJSON = {},
): Promise<FeatureLayer> {
  map = plainMap(400, 300, {
    extent: new Extent(-2e5, -1.5e5, 2e5, 1.5e5, mercator),
  })
  // The first feature decides the geometry type, so the list can't be empty and has to hold one
  // kind of geometry.
  const isArea = features[0]!.geometry instanceof Polygon
  const fields = ['KIND', 'COUNT', 'WHEN'].map((name) => ({ name, type: 'corvaneFieldTypeDouble' }))
  // `renderer` comes last within `drawingInfo`, so a definition can add labels without replacing
  // the renderer under test.
  const layer = new FeatureLayer({
    layerDefinition: {
      name: 'Things',
      geometryType: isArea ? 'corvaneGeometryPolygon' : 'corvaneGeometryPoint',
      fields,
      ...definition,
      drawingInfo: { ...definition.drawingInfo, renderer },
    },
    featureSet: { features: features as never },
  })
  map.addLayer(layer)
  await waitUntilDrawn(map)
  return layer
}

/**
 * Takes pixels from the top left corner. The map's center is pixel (200, 150) and map y grows
 * upward, so (100, 100) becomes -100,000 and 50,000 meters.
 */
const point = (x: number, y: number, attributes: Attributes = {}) =>
  new Graphic(new Point((x - 200) * 1000, (150 - y) * 1000, mercator), null, attributes)

/** Red, green, blue and alpha of a pixel that a layer shows. */
function readPixel(layer: FeatureLayer, x: number, y: number): number[] {
  const snapshot = takeSnapshot(map, [layer.getNode()])
  // A snapshot has device pixels: at a ratio of 2, page pixel (100, 100) is read at (200, 200).
  const ratio = map.engineMap.getPixelRatio()
  return [...snapshot.getContext('2d')!.getImageData(x * ratio, y * ratio, 1, 1).data]
}

const marker = (color: number[]) => ({ type: 'corvaneSMS', style: 'corvaneSMSCircle', size: 9, color })
const simple = (color: number[]) => ({ type: 'simple', symbol: marker(color) })
const [red, blue] = [
  [255, 0, 0, 255],
  [0, 0, 255, 255],
]
/**
 * An intensity of 4 reaches the last color stop. Alpha runs from 0 to 255 between the stops, so
 * alpha divided by 255 gives a pixel's share of the highest intensity.
 */
const heat = {
  type: 'heatmap',
  field: 'COUNT',
  blurRadius: 10,
  maxPixelIntensity: 4,
  colorStops: [
    { ratio: 0, color: [0, 0, 255, 0] },
    { ratio: 1, color: [255, 0, 0, 255] },
  ],
}

it('heat adds up where points are close together', async () => {
  const layer = await show(heat, [
    ...[point(100, 100, { COUNT: 2 }), point(100, 100, { COUNT: 2 }), point(300, 100, { COUNT: 1 })],
    point(200, 200, { COUNT: null }),
  ])
  // Two features of 2 at the same place add up to 4, the full intensity, so alpha there is close
  // to 255.
  const alphaAt = (x: number, y: number) => readPixel(layer, x, y)[3]!
  expect(alphaAt(100, 100)).toBeGreaterThan(240)
  // This point has a quarter of the highest intensity. One radius away, slightly more than half of that is left.
  expect(alphaAt(300, 100) / 255).toBeCloseTo(0.25, 1)
  expect(alphaAt(310, 100) / alphaAt(300, 100)).toBeCloseTo(0.6, 1)
  // A null count adds no heat, and none is left five radii away from the point at x = 300.
  expect([alphaAt(200, 200), alphaAt(350, 100)]).toEqual([0, 0])

  // Adding and removing features changes the heat around them. Features with their own symbol are drawn on top.
  const [first] = layer.graphics
  // One of the two stacked features goes, which leaves 2 of 4, or about half the alpha.
  layer.remove(first!)
  layer.add(point(200, 250, { COUNT: 4 }))
  layer.add(point(50, 250, { COUNT: 4 }).setSymbol(new SimpleMarkerSymbol('square', 10, null, 'lime')))
  await waitUntilDrawn(map)
  expect(alphaAt(100, 100) / 255).toBeCloseTo(0.5, 1)
  expect(alphaAt(200, 250)).toBeGreaterThan(240)
  expect(readPixel(layer, 50, 250)).toEqual([0, 255, 0, 255])
})

it('a snapshot leaves out the clipped part of a layer', async () => {
  const layer = await show(simple(red), [point(100, 150), point(300, 150)])
  // The clip keeps x from 0 to 200, so the point at 100 stays and the one at 300 becomes fully
  // transparent.
  layer.setClip(new Rect(0, 0, 200, 300))
  expect([readPixel(layer, 100, 150), readPixel(layer, 300, 150)]).toEqual([red, [0, 0, 0, 0]])
})

it('areas contain as many dots as their values require', async () => {
  // `left` is in pixels, and the square is 100 pixels wide and high: 50 gives -150,000 to -50,000
  // meters.
  const square = (left: number, count: number) => {
    const [xmin, xmax] = [(left - 200) * 1000, (left - 100) * 1000]
    const ring = [
      [xmin, -5e4],
      [xmin, 5e4],
      [xmax, 5e4],
      [xmax, -5e4],
      [xmin, -5e4],
    ]
    return new Graphic(new Polygon({ rings: [ring], spatialReference: mercator }), null, { COUNT: count })
  }
  const fields = [{ name: 'COUNT', color: red }]
  const renderer = { type: 'dotDensity', dotValue: 10, dotSize: 2, fields }
  const layer = await show(renderer, [square(50, 2000), square(270, 200)])
  // Adds up the alpha of a strip 100 pixels wide, so partly covered pixels at the edges of dots
  // count in part. Dividing by the squared ratio turns device pixels into page pixels.
  const measurePaintedArea = (left: number) => {
    const snapshot = takeSnapshot(map, [layer.getNode()])
    const ratio = map.engineMap.getPixelRatio()
    const { data } = snapshot.getContext('2d')!.getImageData(left * ratio, 0, 100 * ratio, snapshot.height)
    return (
      data.filter((_, index) => index % 4 === 3).reduce((sum, alpha) => sum + alpha / 255, 0) / ratio ** 2
    )
  }
  // Each dot covers three pixels, and some dots overlap.
  expect(measurePaintedArea(50) / (200 * Math.PI)).toBeGreaterThan(0.85)
  // A count of 200 at 10 per dot makes 20 dots with a radius of 1 pixel, about 63 pixels in all. A
  // precision of 0 allows the quotient to be off by up to a half.
  expect(measurePaintedArea(270) / (20 * Math.PI)).toBeCloseTo(1, 0)
  // The strip from 160 to 260 lies between the areas, which end at 150 and start at 270.
  expect(measurePaintedArea(160)).toBe(0)
  // Comparing whole images requires that a redraw puts every dot back in the same place.
  const before = takeSnapshot(map, [layer.getNode()]).toDataURL()
  layer.redraw()
  await waitUntilDrawn(map)
  expect(takeSnapshot(map, [layer.getNode()]).toDataURL()).toBe(before)
})

it('the latest observation of each object has a different symbol than earlier ones', async () => {
  const renderer = {
    type: 'temporal',
    observationRenderer: simple(blue),
    latestObservationRenderer: simple(red),
  }
  const observation = (x: number, KIND: number, WHEN: number) => point(x, 100, { KIND, WHEN })
  const timeInfo = { trackIdField: 'KIND', startTimeField: 'WHEN' }
  const layer = await show(
    renderer,
    [observation(50, 1, 20), observation(100, 1, 10), observation(150, 2, 5)],
    { timeInfo },
  )
  // Gives 0 for red, 2 for blue and -1 where neither is drawn, from the position of 255 among red,
  // green and blue.
  const colors = () => [50, 100, 150, 200].map((x) => readPixel(layer, x, 100).slice(0, 3).indexOf(255))
  // Object 1 was last seen at time 20, at x = 50, and object 2 only once, at x = 150. Both places
  // are red, while the observation at time 10 is blue.
  await expect.poll(colors).toEqual([0, 2, 0, -1])
  // Time 30 is later than 20, so the feature at x = 50 has to change its symbol although only
  // another feature was added.
  layer.add(observation(200, 1, 30))
  await expect.poll(colors).toEqual([2, 2, 0, 0])
})

it('the renderer for the current scale is used', async () => {
  // At 1 kilometer per pixel and 96 pixels per inch, the scale starts near 3.8 million. That is in
  // the first range, where a `minScale` of 0 sets no limit. Without a field, the point counts as 1
  // of 4, hence the expected alpha of about 64.
  const rendererInfos = [
    { minScale: 0, maxScale: 2e6, renderer: { ...heat, field: null } },
    { minScale: 2e6, maxScale: 1e5, renderer: simple(blue) },
  ]
  const layer = await show({ type: 'scaleDependent', rendererInfos }, [point(200, 150)])
  expect(readPixel(layer, 200, 150)[3]).toBeCloseTo(64, -1)
  // A scale of 1,000,000 lies between 2,000,000 and 100,000, the limits of the second range.
  await map.setScale(1e6)
  await expect.poll(() => readPixel(layer, 200, 150)).toEqual(blue)
  // This is closer than both ranges reach, so nothing is drawn.
  await map.setScale(5e4)
  await expect.poll(() => readPixel(layer, 200, 150)[3]).toBe(0)
})

it('only features that match a label class have labels, which disappear with their layer', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  // The filter of the first class can't be parsed. That should log an error, which the mock keeps
  // out of the test output, and the second class still has to label its features.
  const labels: LabelClassJSON[] = [
    { labelExpression: '[KIND]', where: 'KIND IS WHAT (' },
    {
      labelExpression: '"No. " CONCAT [KIND]',
      where: 'KIND < 9',
      labelPlacement: 'PointLabelPlacementCenterRight',
    },
  ]
  const features = [point(50, 100, { KIND: 1 }), point(52, 100, { KIND: 2 }), point(250, 100, { KIND: 9 })]
  const layer = await show(simple(blue), features, { drawingInfo: { labelingInfo: labels } })
  const getLabels = () => map.root.querySelector('.corvaneLabels')
  // The threshold of 100 passes over faint pixels, such as those at the edges of letters.
  const hasInk = (left: number, right: number) => {
    const snapshot = takeSnapshot(map, [getLabels()])
    const ratio = map.engineMap.getPixelRatio()
    const { data } = snapshot
      .getContext('2d')!
      .getImageData(left * ratio, 0, (right - left) * ratio, 300 * ratio)
    return data.some((value, index) => index % 4 === 3 && value > 100)
  }
  // The container may not exist yet, so the poll checks for it before taking a snapshot.
  await expect.poll(() => getLabels() && hasInk(60, 110)).toBe(true)
  // The feature at x = 250 has a KIND of 9, which fails `KIND < 9`.
  expect(hasInk(200, 400)).toBe(false)
  expect(error).toHaveBeenCalled()
  error.mockRestore()
  layer.hide()
  await expect.poll(() => hasInk(0, 400)).toBe(false)
  layer.show()
  await expect.poll(() => hasInk(0, 400)).toBe(true)
  map.removeLayer(layer)
  await expect.poll(getLabels).toBeNull()
})

const squareAround = (meters: number, attributes: Attributes) =>
  new Graphic(Polygon.fromExtent(new Extent(-meters, -meters, meters, meters, mercator)), null, attributes)
/**
 * The listed values are text and KIND is a number. They match because the renderer's index has
 * text keys.
 */
const markerStyles = {
  type: 'uniqueValue',
  field1: 'KIND',
  uniqueValueInfos: ['Circle', 'Square'].map((style, index) => ({
    value: String(index + 1),
    symbol: { ...marker(blue), style: `corvaneSMS${style}`, size: 10 },
  })),
}

// The feature for the second label class comes first in both cases, so the order of classes and
// the order of features disagree.
it.each([
  ['circles among squares', markerStyles, [point(200, 150, { KIND: 2 }), point(200, 150, { KIND: 1 })]],
  [
    'small areas among large ones',
    { type: 'simple', symbol: { type: 'corvaneSFS', style: 'corvaneSFSSolid' } },
    [squareAround(1e5, { KIND: 2 }), squareAround(5e4, { KIND: 1 })],
  ],
])('the first label class takes priority: %s', async (_, renderer, features) => {
  const labelingInfo: LabelClassJSON[] = [red, blue].map((color, index) => ({
    labelExpression: '"No. " CONCAT [KIND]',
    where: `KIND = ${index + 1}`,
    labelPlacement: 'PointLabelPlacementCenterRight',
    symbol: { type: 'corvaneTS', color, font: { size: 12 } },
  }))
  await show(renderer, features, { drawingInfo: { labelingInfo } })
  // Reads the red and the blue channel just right of the shared center, where both labels would
  // go. [true, false] means that the red label is shown and the blue one had to give way.
  const getVisibleColors = () => {
    const labelContainer = map.root.querySelector('.corvaneLabels')
    const ratio = map.engineMap.getPixelRatio()
    const { data } = takeSnapshot(map, [labelContainer])
      .getContext('2d')!
      .getImageData(200 * ratio, 140 * ratio, 100 * ratio, 20 * ratio)
    return [0, 2].map((channel) => data.some((value, index) => index % 4 === channel && value > 100))
  }
  await expect.poll(getVisibleColors).toEqual([true, false])
})

it("labels stay below the user's drawings", async () => {
  await show(simple(blue), [point(200, 150, { KIND: 8 })], {
    drawingInfo: { labelingInfo: [{ labelExpression: '[KIND]' }] },
  })
  const sketch = new GraphicsLayer({ className: 'sketch' })
  map.addLayer(sketch)
  // The drawing has to follow the labels in the document to be painted over them. The result is
  // also false while either element is missing, so the first poll waits for both.
  const areLabelsBelow = () => {
    const [labelContainer, drawn] = ['.corvaneLabels', '.sketch'].map((name) => map.root.querySelector(name))
    return (
      !!labelContainer &&
      !!drawn &&
      !!(labelContainer.compareDocumentPosition(drawn) & Node.DOCUMENT_POSITION_FOLLOWING)
    )
  }
  const text = sketch.add(new Graphic(new Point(0, 0, mercator), new TextSymbol('1,319.6 Kilometers')))
  await expect.poll(areLabelsBelow).toBe(true)
  sketch.remove(text)
  // The condition is expected to end with the text, since a layer without graphics has nothing to
  // keep above the labels.
  await expect.poll(areLabelsBelow).toBe(false)
})

it("a label can be placed on the feature's own marker", async () => {
  const labelingInfo: LabelClassJSON[] = [
    { labelExpression: '[KIND]', labelPlacement: 'PointLabelPlacementCenterCenter' },
  ]
  const large = { type: 'simple', symbol: { ...marker(blue), size: 40 } }
  await show(large, [point(200, 150, { KIND: 8 })], { drawingInfo: { labelingInfo } })
  const hasInk = (left: number, width: number) => {
    const snapshot = takeSnapshot(map, [map.root.querySelector('.corvaneLabels')])
    const ratio = map.engineMap.getPixelRatio()
    const { data } = snapshot.getContext('2d')!.getImageData(left * ratio, 0, width * ratio, 300 * ratio)
    return data.some((value, index) => index % 4 === 3 && value > 100)
  }
  const isDrawn = () => !!map.root.querySelector('.corvaneLabels')
  // Ink around x = 200 and none from 215 on shows that the label sits on the marker's center and
  // wasn't moved to its right.
  await expect.poll(() => isDrawn() && [hasInk(190, 20), hasInk(215, 185)]).toEqual([true, false])
})
