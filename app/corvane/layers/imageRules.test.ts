import { expect, it } from 'vitest'
import Extent from '../geometry/Extent'
import Point from '../geometry/Point'
import ImageServiceIdentifyParameters from '../tasks/ImageServiceIdentifyParameters'
import ImageServiceMeasureParameters from '../tasks/ImageServiceMeasureParameters'
import DimensionalDefinition from './DimensionalDefinition'
import ImageServiceParameters from './ImageServiceParameters'
import MosaicRule from './MosaicRule'
import RasterFunction from './RasterFunction'

it.each([
  [undefined, { ascending: false }],
  [
    { mosaicMethod: 'NorthWest', mosaicOperation: 'First' },
    { mosaicMethod: 'corvaneMosaicNorthwest', mosaicOperation: 'MT_FIRST' },
  ],
  [{ method: 'byattribute' }, { mosaicMethod: 'corvaneMosaicAttribute' }],
  [
    { method: 'whim', operation: 'guess' },
    { ascending: false, mosaicMethod: 'corvaneMosaicNone' },
  ],
  [{ method: 'CORVANEMosaicSeamline' }, { mosaicMethod: 'CORVANEMosaicSeamline' }],
  [{ objectIds: [3, 4] }, { fids: [3, 4] }],
  [
    { multidimensionalDefinition: [new DimensionalDefinition({ dimensionName: 'Depth', values: [5] })] },
    { multidimensionalDefinition: [{ dimensionName: 'Depth', values: [5], isSlice: false }] },
  ],
])('a mosaic rule of %o is sent as %o', (options, json) => {
  expect(new MosaicRule(options).toJson()).toEqual({ ascending: false, ...json })
  expect(new MosaicRule(new MosaicRule(options)).toJson()).toEqual({ ascending: false, ...json })
})

it('a raster function can contain others, and copies its arguments', () => {
  const inner = { rasterFunction: 'Slope', rasterFunctionArguments: { ZFactor: 2 } }
  const definition = {
    rasterFunction: 'Stretch',
    rasterFunctionArguments: { Raster: inner, Rasters: [inner, '$$'], Statistics: [[1, 2]] },
  }
  const expected = structuredClone(definition)
  const rasterFunction = new RasterFunction(definition)
  inner.rasterFunctionArguments.ZFactor = 3
  definition.rasterFunctionArguments.Statistics[0]![0] = 9
  expect(rasterFunction.functionArguments!['Raster']).toBeInstanceOf(RasterFunction)
  expect([rasterFunction.toJson(), new RasterFunction(rasterFunction).toJson()]).toEqual([expected, expected])
  expect(new RasterFunction({ functionName: 'Resample', arguments: { Raster: 7 } }).toJson()).toEqual({
    rasterFunction: 'Resample',
    rasterFunctionArguments: { Raster: 7 },
  })
})

it('parameters only contain values that were set, and the extent only on request', () => {
  const parameters = new ImageServiceParameters({
    extent: new Extent(370, 0, 380, 10, { wkid: 4326 }),
    width: 20,
    height: 10,
    bandIds: [2, 0],
    noData: 0,
  })
  expect(parameters.toJson()).toEqual({ size: '20,10', bandIds: '2,0', noData: 0 })
  expect(parameters.toJson(true)).toMatchObject({ bbox: '10,0,20,10', bboxSR: 4326, imageSR: 4326 })
})

it('an identify request uses the pixel size that was set', () => {
  const toRequest = (values: Partial<ImageServiceIdentifyParameters>) =>
    Object.assign(new ImageServiceIdentifyParameters(), values).toJson()
  const pixelSize = new Point(3, 4, 102100)
  expect(toRequest({ pixelSizeX: 10, pixelSizeY: '10', pixelSize })['pixelSize']).toBe('{"x":10,"y":10}')
  expect(toRequest({ pixelSizeX: 10, pixelSize })['pixelSize']).toContain('"x":3')
  expect(toRequest({ renderingRules: [] })).toEqual({
    returnGeometry: false,
    returnCatalogItems: true,
    renderingRules: '[]',
    mosaicRule: null,
    renderingRule: null,
    time: null,
  })
  expect(new ImageServiceMeasureParameters().toJson()).not.toHaveProperty('geometryType')
})
