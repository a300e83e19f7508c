import type { ServiceEntry } from '../catalog/types'
import { currentVersion, describeField, type TimeExtent } from '../layers/describe'
import maxRecordsOf from '../layers/maxRecordsOf'
import type { Statistics } from './handlers'
import type Raster from './Raster'

const genericType = 'corvaneImageServiceDataTypeGeneric'

/** The description that an image service returns of itself. */
export default function describe(
  service: ServiceEntry,
  raster: Raster,
  statistics: Statistics[],
  timeExtent?: TimeExtent,
) {
  const [catalogLayer] = service.layers
  const [xmin, ymin, xmax, ymax] = raster.extent
  const spatialReference = raster.geographic
    ? { wkid: 4326, latestWkid: 4326 }
    : { wkid: 102100, latestWkid: 3857 }
  const extent = { xmin, ymin, xmax, ymax, spatialReference }
  const { functions = [], timeSeries } = raster
  const time = timeSeries ? ([timeSeries.times[0], timeSeries.times.at(-1)] as TimeExtent) : timeExtent
  const capabilities = ['Image', 'Metadata', catalogLayer && 'Catalog', raster.canMeasure && 'Mensuration']
  return {
    currentVersion,
    name: nameOf(service),
    serviceDescription: service.description,
    description: service.description,
    copyrightText: service.copyright ?? '',
    extent,
    initialExtent: extent,
    fullExtent: extent,
    spatialReference,
    pixelSizeX: raster.pixelSize,
    pixelSizeY: raster.pixelSize,
    pixelType: raster.pixelType,
    bandCount: raster.bands.length,
    minValues: statistics.map(({ min }) => min),
    maxValues: statistics.map(({ max }) => max),
    meanValues: statistics.map(({ mean }) => mean),
    stdvValues: statistics.map(({ deviation }) => deviation),
    serviceDataType: raster.dataType ?? genericType,
    capabilities: capabilities.filter(Boolean).join(),
    minScale: 0,
    maxScale: 0,
    maxImageHeight: 4096,
    maxImageWidth: 4096,
    hasRasterAttributeTable: !!raster.classes,
    hasMultidimensions: !!timeSeries,
    hasColormap: false,
    allowRasterFunction: true,
    rasterFunctionInfos: functions.map(({ name, description }) => ({ name, description, help: '' })),
    mensurationCapabilities: raster.canMeasure
      ? 'Basic,Base-Top Height,Base-Top Shadow Height,Top-Top Shadow Height,3D'
      : '',
    ...(time && {
      timeInfo: {
        startTimeField: catalogLayer?.timeInfo?.startTimeField ?? 'StdTime',
        endTimeField: null,
        timeExtent: time,
        timeReference: null,
      },
    }),
    ...(catalogLayer
      ? {
          objectIdField: 'OBJECTID',
          displayField: catalogLayer.displayField,
          geometryType: catalogLayer.geometryType,
          type: 'Feature Layer',
          fields: catalogLayer.fields?.map(describeField),
          maxRecordCount: maxRecordsOf(service),
          supportsStatistics: true,
          supportsAdvancedQueries: true,
          // The newest image is on top.
          defaultMosaicMethod: 'ByAttribute',
          mosaicOperator: 'First',
          sortField: catalogLayer.timeInfo?.startTimeField ?? '',
          sortValue: Date.UTC(2100, 0),
        }
      : {
          objectIdField: null,
          fields: [],
          defaultMosaicMethod: 'None',
          mosaicOperator: 'First',
          sortField: '',
          sortValue: '',
        }),
  }
}

export function nameOf({ name }: ServiceEntry): string {
  return name.slice(name.lastIndexOf('/') + 1)
}

/** What is known about the bands and the type of data. */
export function keyProperties({ bands, unit, dataType = genericType }: Raster) {
  return {
    DataType: dataType.replace('corvaneImageServiceDataType', ''),
    BandProperties: bands.map((BandName) => ({ BandName, ...(unit && { Unit: unit }) })),
    ...(dataType.includes('Vector') && { FlowDirection: 'corvaneFlowTo', InputUnit: unit }),
  }
}

/** What each value of a thematic raster stands for, as a table. */
export function attributeTable(classes: NonNullable<Raster['classes']>) {
  const field = (name: string, type: string) => ({ name, type: `corvaneFieldType${type}`, alias: name })
  return {
    objectIdFieldName: 'OBJECTID',
    fields: [
      field('OBJECTID', 'OID'),
      field('Value', 'Integer'),
      { ...field('ClassName', 'String'), length: 40 },
      ...['Red', 'Green', 'Blue'].map((name) => field(name, 'Integer')),
    ],
    features: classes.map(({ value, name, color: [Red, Green, Blue] }, index) => ({
      attributes: { OBJECTID: index + 1, Value: value, ClassName: name, Red, Green, Blue },
    })),
  }
}

export function multidimensionalInfo({ timeSeries, unit }: Raster) {
  if (!timeSeries) return { variables: [] }
  const { variable, description, times } = timeSeries
  const dimension = {
    name: 'StdTime',
    description: '',
    field: 'StdTime',
    unit: 'ISO8601',
    hasRegularIntervals: false,
    hasRanges: false,
    extent: [times[0], times.at(-1)],
    values: times,
  }
  return { variables: [{ name: variable, description, unit, dimensions: [dimension] }] }
}
