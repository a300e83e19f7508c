import pictures from '../../database/tables/aerial_pictures'
import type WebMap from './WebMap'
import { bookmark, popup, server, tiledLayer, vectorTileLayer } from './WebMap'

interface Imagery {
  id: string
  title: string
  service: string
  /** The labels of a pixel's values in the pop-up, by field name. */
  fieldLabels?: Record<string, string>
  [member: string]: unknown
}

function imageryLayer({ service, title, fieldLabels = {}, ...properties }: Imagery) {
  const fieldInfos = Object.entries(fieldLabels).map(([name, label]) => ({
    fieldName: `Raster.${name}`,
    label,
    visible: true,
    format: { places: 2, digitSeparator: true },
  }))
  return {
    title,
    url: `${server}/${service}/ImageServer`,
    layerType: 'OrluneImageServiceLayer',
    visibility: false,
    opacity: 1,
    popupInfo: { title, description: null, fieldInfos },
    ...properties,
  }
}

const imagePopup = {
  title: 'Picture {NAME}',
  description: null,
  fieldInfos: [
    ...popup('', pictures.fields).fieldInfos,
    { fieldName: 'Raster.ItemPixelValue', label: 'Red, green, blue, infrared', visible: true },
  ],
}

/** The sample town from the air: aerial imagery, elevation, and land cover. */
const map: WebMap = {
  id: 'town-from-above',
  title: 'The Town from Above',
  snippet: 'Aerial imagery from two years, elevation and land cover',
  tags: ['imagery', 'heights', 'measuring'],
  extent: [
    [-96.7126, 40.8076],
    [-96.6926, 40.8196],
  ],
  baseMap: {
    title: 'Aerial Imagery',
    baseMapLayers: [
      tiledLayer('ground', 'Light'),
      imageryLayer({
        id: 'from-above',
        title: 'Aerial Imagery',
        service: 'AerialPictures',
        visibility: true,
      }),
    ],
  },
  layers: [
    imageryLayer({
      id: 'heights',
      title: 'Elevation',
      service: 'Heights',
      layerType: 'RasterLayer',
      fieldLabels: { ServicePixelValue: 'Meters above sea level' },
    }),
    imageryLayer({
      id: 'relief',
      title: 'Relief',
      service: 'Heights',
      renderingRule: { rasterFunction: 'Shaded Relief' },
      fieldLabels: { 'ServicePixelValue.Raw': 'Meters above sea level' },
    }),
    imageryLayer({
      id: 'cover',
      title: 'Land Cover',
      service: 'LandCover',
      fieldLabels: { ClassName: 'Land cover' },
    }),
    imageryLayer({
      id: 'runoff',
      title: 'Runoff',
      service: 'Runoff',
      layerType: 'RasterLayer',
      fieldLabels: { Magnitude: 'Meters per second', Direction: 'Direction (°)' },
    }),
    imageryLayer({
      id: 'older',
      title: 'Aerial Pictures of 2016',
      service: 'AerialPictures',
      mosaicRule: { mosaicMethod: 'corvaneMosaicNone', where: "NAME LIKE '2016%'" },
      popupInfo: imagePopup,
    }),
    imageryLayer({
      id: 'pictures',
      // Stored applications find the layer for measurements by this title.
      title: 'Aerial Pictures',
      service: 'AerialPictures',
      popupInfo: imagePopup,
    }),
    imageryLayer({
      id: 'flow',
      title: 'Runoff as Arrows',
      service: 'Runoff',
      layerType: 'OrluneImageServiceVectorLayer',
      fieldLabels: { Magnitude: 'Meters per second', Direction: 'Direction (°)' },
    }),
    vectorTileLayer('street-names', 'Street Names', 'names'),
  ],
  bookmarks: [
    bookmark('Towers', -96.706, 40.811, -96.699, 40.816),
    bookmark('Whole Town', -96.7326, 40.7966, -96.6726, 40.8306),
  ],
}
export default map
