import Feature from 'ol/Feature'
import Geolocation from 'ol/Geolocation'
import Point from 'ol/geom/Point'
import VectorLayer from 'ol/layer/Vector'
import VectorSource from 'ol/source/Vector'
import Circle from 'ol/style/Circle'
import Fill from 'ol/style/Fill'
import Stroke from 'ol/style/Stroke'
import Style from 'ol/style/Style'
import showNotice from '../notices'
import MapButton from './MapButton'
import map from './map'
import iconUrl from './map-marker.svg'

let isTracking = false
let hasFailed = false

const positionFeature = new Feature()
positionFeature.setStyle(
  new Style({
    image: new Circle({
      radius: 6,
      fill: new Fill({ color: '#3399CC' }),
      stroke: new Stroke({ color: '#fff', width: 2 }),
    }),
  }),
)
const accuracyFeature = new Feature()
const geolocateOverlay = new VectorLayer({
  source: new VectorSource({ features: [accuracyFeature, positionFeature] }),
})

const geolocation = new Geolocation({
  projection: map.getView().getProjection(),
  trackingOptions: { timeout: 30_000 },
})
geolocation.on('change:position', () => {
  const position = geolocation.getPosition()
  positionFeature.setGeometry(position && new Point(position))
  updateNotice()
})
geolocation.on('change:accuracyGeometry', () =>
  accuracyFeature.setGeometry(geolocation.getAccuracyGeometry() ?? undefined),
)
geolocation.on('error', () => {
  hasFailed = true
  updateNotice()
})
geolocation.setTracking(true)

export const geolocateControl = new MapButton('geolocate', 'Show where I am', iconUrl, () => {
  isTracking = !isTracking
  if (isTracking) {
    map.addLayer(geolocateOverlay)
    const position = geolocation.getPosition()
    if (position) map.getView().setCenter(position)
    // Users who denied access at first may have allowed it since, but browsers don't try again by themselves.
    if (hasFailed) {
      hasFailed = false
      geolocation.setTracking(false)
      geolocation.setTracking(true)
    }
  } else map.removeLayer(geolocateOverlay)
  updateNotice()
  return isTracking
})

function updateNotice(): void {
  const isMissing = isTracking && !geolocation.getPosition()
  const text = hasFailed ? 'Your location could not be found.' : 'Finding your location …'
  showNotice('location', isMissing ? text : undefined)
}
