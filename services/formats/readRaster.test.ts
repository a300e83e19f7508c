import { writeArrayBuffer } from 'geotiff'
import { expect, test } from 'vitest'
import { valueAt } from './GeoRaster'
import readRaster from './readRaster'

test('heights belong to the area around their coordinates if the file says so, and may be missing', async () => {
  const file = writeArrayBuffer(Float32Array.from([1, 2, 3, -9999.9]), {
    width: 2,
    height: 2,
    SamplesPerPixel: [1],
    BitsPerSample: [32],
    SampleFormat: [3],
    GTModelTypeGeoKey: 1,
    GTRasterTypeGeoKey: 2,
    ProjectedCSTypeGeoKey: 32614,
    ModelPixelScale: [10, 10, 0],
    ModelTiepoint: [0, 0, 0, 100, 200, 0],
    GDAL_NODATA: '-9999.9',
  })
  const raster = await readRaster('heights.tif', new Uint8Array(file))
  const points = [
    [96, 204],
    [106, 204],
    [104, 194],
    [106, 194],
  ]
  expect(points.map(([x, y]) => valueAt(raster, x, y))).toEqual([1, 2, 3, undefined])
})
