/*
 * Turns a result of a geoprocessing service into a `ParameterValue` whose value has a type of the
 * page. The data type selects a function from a table, which is applied to the value or, for a
 * list, to each of its items.
 */
import { unreadableMessage } from '../../io/readResponse'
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

const unchanged = (value: unknown) => value
const toFeatureSet = (value: unknown) => new FeatureSet(value as FeatureSetJSON)
/**
 * The same data type can hold a map image or raster data, and only the `mapImage` property tells
 * them apart.
 */
const toRaster = (value: unknown) => {
  const { mapImage, ...data } = value as { mapImage?: MapImageJSON }
  return mapImage ? new MapImage(mapImage) : new RasterData(data)
}

const decoders: Record<string, (value: unknown) => unknown> = {
  GPBoolean: unchanged,
  GPDouble: unchanged,
  GPLong: unchanged,
  GPString: unchanged,
  GPLinearUnit: (value) => new LinearUnit(value as object),
  GPFeatureRecordSetLayer: toFeatureSet,
  GPRecordSet: toFeatureSet,
  GPDataFile: (value) => new DataFile(value as object),
  // Text is kept together with its format handling in a `GPDate`, while a number counts as
  // milliseconds since 1970.
  GPDate: (value) => (typeof value === 'string' ? new GPDate({ date: value }) : new Date(Number(value))),
  GPRasterData: toRaster,
  GPRasterDataLayer: toRaster,
}

/** Converts the value of a result to the type that the page uses. Null if its type isn't known. */
export default function decode(json: ParameterJSON): ParameterValue | null {
  const { dataType, value } = json
  if (!dataType) throw new ServiceError(unreadableMessage)
  // "GPMultiValue:GPLong" gives the element type "GPLong". For other types there is no match, and
  // the data type itself is looked up.
  const [, elementType] = /GPMultiValue:([^:]*)/.exec(dataType) ?? []
  const decodeValue = decoders[elementType ?? dataType]
  // An unknown element type throws, whereas an unknown single type is logged and gives null.
  if (elementType && !decodeValue) throw new Error(`Lists of "${elementType}" can't be read.`)
  if (!decodeValue) {
    console.error(`corvane.tasks.Geoprocessor : GP Data type not handled. : ${dataType}`)
    return null
  }
  // An optional result may be missing.
  const decodeOne = (item: unknown) =>
    item == null && decodeValue !== toFeatureSet ? null : decodeValue(item)
  // A missing list becomes null, not an empty list.
  const decodeList = () => (value as unknown[] | null | undefined)?.map(decodeOne) ?? null
  return new ParameterValue({ ...json, value: elementType ? decodeList() : decodeOne(value) })
}
