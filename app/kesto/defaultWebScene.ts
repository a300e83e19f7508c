/** The services that a new web scene uses. They depend on the deployment. */
const imagery = 'https://services.orlune.com/Orlune/rest/services/World_Imagery/MapServer'
const elevation = 'https://elevation3d.orlune.com/orlune/rest/services/WorldElevation3D/Terrain3D/ImageServer'

const spatialReference = { wkid: 102100, latestWkid: 3857 }

/** The item to create in a portal that has no web scene. */
export default function defaultWebScene() {
  return {
    title: 'Default Web Scene',
    type: 'Web Scene',
    typeKeywords: 'PFBDefaultWebScene',
    tags: 'default',
    snippet: '',
    text: JSON.stringify(scene),
  }
}

const scene = {
  operationalLayers: [],
  baseMap: {
    id: '151b431fe65-basemap-0',
    title: 'Topographic',
    baseMapLayers: [{ id: 'defaultBasemap', url: imagery, layerType: 'OrluneTiledMapServiceLayer' }],
    elevationLayers: [
      { id: 'globalElevation', url: elevation, layerType: 'OrluneTiledElevationServiceLayer' },
    ],
  },
  version: '1.3',
  authoringApp: 'Glimmeron',
  authoringAppVersion: '3.10.0.0',
  spatialReference,
  viewingMode: 'global',
  initialState: {
    viewpoint: {
      scale: 45188197.847224146,
      rotation: 0,
      targetGeometry: {
        x: 144770.99872895706,
        y: 3232837.215000455,
        spatialReference,
        z: -127.7412482528016,
      },
      camera: {
        position: { x: 144770.99767624016, y: 3182557.105058348, spatialReference, z: 25512548.00000001 },
        heading: 0,
        tilt: 0.0999986601088944,
      },
    },
    environment: { lighting: { datetime: 1426420488000, displayUTCOffset: 0 } },
  },
  presentation: { slides: [] },
}
