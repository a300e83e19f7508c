import pictures from '../../database/tables/aerial_pictures'
import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'AerialPictures',
  description: 'A made-up town from the air, in 2016 and in 2025',
  copyright: 'Made-up records',
  kinds: ['ImageServer'],
  raster: 'aerial',
  layers: [
    {
      id: 0,
      name: 'Pictures',
      type: 'Feature Layer',
      table: pictures.name,
      fields: pictures.fields,
      geometryType: pictures.geometryType,
      displayField: 'NAME',
      timeInfo: { startTimeField: 'TAKEN' },
    },
  ],
}
export default service
