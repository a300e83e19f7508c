/** Converts "Planning/LandAndBuildings" to "Land and Buildings". */
export function titleOf(name: string): string {
  return name
    .slice(name.lastIndexOf('/') + 1)
    .replace(/(?<=[a-z])(?=[A-Z])/g, ' ')
    .replace(' And ', ' and ')
}

export const kindNames: Record<string, string> = {
  MapServer: 'Map Service',
  FeatureServer: 'Feature Service',
  ImageServer: 'Image Service',
  StreamServer: 'Stream Service',
  VectorTileServer: 'Vector Tile Service',
  GeometryServer: 'Geometry Service',
  GeocodeServer: 'Geocoding Service',
  NAServer: 'Network Analysis Service',
  GPServer: 'Geoprocessing Service',
}
