/** The types of items that portals hold. */
const itemTypes = [
  'Web Map',
  'Web Scene',
  'Web Mapping Application',
  'Mobile Application',
  'Desktop Application',
  'Desktop Application Template',
  'Application',
  'Operation View',
  'Feature Service',
  'Feature Collection',
  'Feature Collection Template',
  'Map Service',
  'Image Service',
  'Scene Service',
  'Stream Service',
  'Vector Tile Service',
  'KML',
  'KML Collection',
  'WMS',
  'WMTS',
  'WFS',
  'Geodata Service',
  'Globe Service',
  'Geometry Service',
  'Geocoding Service',
  'Network Analysis Service',
  'Geoprocessing Service',
  'Workflow Manager Service',
  'Shapefile',
  'File Geodatabase',
  'CSV',
  'CSV Collection',
  'CAD Drawing',
  'Service Definition',
  'Document Link',
  'Microsoft Word',
  'Microsoft Powerpoint',
  'Microsoft Excel',
  'PDF',
  'Image',
  'Visio Document',
  'Report Template',
  'Map Template',
  'Layer Template',
  'Layer',
  'Layer Package',
  'Map Package',
  'Tile Package',
  'Vector Tile Package',
  'Scene Package',
  'Geoprocessing Package',
  'Geoprocessing Sample',
  'Locator Package',
  'Basemap Package',
  'Rule Package',
  'Project Package',
  'Mobile Basemap Package',
  'Mobile Map Package',
  'Map Document',
  'Globe Document',
  'Scene Document',
  'Published Map',
  'Explorer Map',
  'Explorer Layer',
  'Color Set',
  'Code Attachment',
  'Code Sample',
  'Symbol Set',
  'Windows Mobile Package',
]

export function getAllItemTypes(): string[] {
  return [...itemTypes]
}

/** A search for items of some types. Portals match single words, so similar types have to be excluded by name. */
export function getItemQueryStringByTypes(types: string[] = []): string {
  if (!types.length) return ''
  const requestedTypes = types.map((type) => type.toLowerCase())
  const others = [...types, ...itemTypes].filter(
    (name) => !requestedTypes.some((type) => type.includes(name.toLowerCase())),
  )
  const included = types.map((type) => ` type:"${type}" `).join(' OR ')
  return ` ( ${included} ) ${others.map((name) => ` -type:"${name}" `).join('')}`
}

export function getItemQueryStringByTypeKeywords(keywords: string[] = []): string {
  if (!keywords.length) return ''
  return ` ( ${keywords.map((keyword) => ` typekeywords:"${keyword}" `).join(' OR ')} ) `
}
