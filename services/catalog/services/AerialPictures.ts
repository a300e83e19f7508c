import pictures from '../../database/tables/aerial_pictures'
import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'AerialPictures',
  description: 'Aerial imagery of the sample town, from 2016 and 2025',
  copyright: 'Fictional data',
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
