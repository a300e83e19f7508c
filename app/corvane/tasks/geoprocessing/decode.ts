import { unreadable } from '../../io/answer'
import MapImage, { type MapImageJSON } from '../../layers/MapImage'
import { ServiceError } from '../../request'
import DataFile from '../DataFile'
import GPDate from '../Date'
import FeatureSet, { type FeatureSetJSON } from '../FeatureSet'
import LinearUnit from '../LinearUnit'
import ParameterValue from '../ParameterValue'
import RasterData from '../RasterData'

/** A result as a service returns it. */
export interface ParameterJSON {
  paramName: string
  dataType: string
  value?: unknown
}

const plain = (value: unknown) => value
const features = (value: unknown) => new FeatureSet(value as FeatureSetJSON)
const raster = (value: unknown) => {
  const { mapImage, ...data } = value as { mapImage?: MapImageJSON }
  return mapImage ? new MapImage(mapImage) : new RasterData(data)
}

const readers: Record<string, (value: unknown) => unknown> = {
  GPBoolean: plain,
  GPDouble: plain,
  GPLong: plain,
  GPString: plain,
  GPLinearUnit: (value) => new LinearUnit(value as object),
  GPFeatureRecordSetLayer: features,
  GPRecordSet: features,
  GPDataFile: (value) => new DataFile(value as object),
  GPDate: (value) => (typeof value === 'string' ? new GPDate({ date: value }) : new Date(Number(value))),
  GPRasterData: raster,
  GPRasterDataLayer: raster,
}

/** Converts the value of a result to the type that the page uses. Null if its type isn't known. */
export default function decode(json: ParameterJSON): ParameterValue | null {
  const { dataType, value } = json
  if (!dataType) throw new ServiceError(unreadable)
  const [, element] = /GPMultiValue:([^:]*)/.exec(dataType) ?? []
  const read = readers[element ?? dataType]
  if (element && !read) throw new Error(`Lists of "${element}" can't be read.`)
  if (!read) {
    console.error(`corvane.tasks.Geoprocessor : GP Data type not handled. : ${dataType}`)
    return null
  }
  // An optional result may be missing.
  const readOne = (one: unknown) => (one == null && read !== features ? null : read(one))
  const list = () => (value as unknown[] | null | undefined)?.map(readOne) ?? null
  return new ParameterValue({ ...json, value: element ? list() : readOne(value) })
}
