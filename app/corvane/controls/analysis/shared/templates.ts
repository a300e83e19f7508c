import pin from '../images/greenStickpin.png'

const string = 'corvaneFieldTypeString'
const integer = 'corvaneFieldTypeInteger'

function createFields() {
  return [
    { name: 'OBJECTID', alias: 'OBJECTID', type: 'corvaneFieldTypeOID', editable: false },
    { name: 'TITLE', alias: 'Title', type: string, length: 50, editable: true },
    { name: 'VISIBLE', alias: 'Visible', type: integer, editable: true },
    { name: 'DESCRIPTION', alias: 'Description', type: string, length: 2 ** 30 - 2, editable: true },
    { name: 'TYPEID', alias: 'Type ID', type: integer, editable: true },
  ]
}

/** An empty feature collection for areas that the user is going to draw. */
export function createPolygonFeatureCollection(layerName: string) {
  const outline = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [0, 0, 0, 255], width: 3 }
  const symbol = { type: 'corvaneSFS', style: 'corvaneSFSNull', color: [0, 0, 0, 255], outline }
  return createCollection(layerName, 'corvaneGeometryPolygon', {
    currentVersion: 10.2,
    copyrightText: '',
    defaultVisibility: true,
    relationships: [],
    isDataVersioned: false,
    supportsRollbackOnFailureParameter: true,
    supportsStatistics: true,
    supportsAdvancedQueries: true,
    minScale: 0,
    maxScale: 0,
    drawingInfo: {
      renderer: { type: 'simple', symbol, label: '', description: '' },
      transparency: 0,
      labelingInfo: null,
      fixedSymbols: true,
    },
    allowGeometryUpdates: true,
    htmlPopupType: '',
    hasM: false,
    hasZ: false,
    globalIdField: '',
    indexes: [],
    hasStaticData: false,
    supportedQueryFormats: 'JSON',
    maxRecordCount: -1,
  })
}

/** Like `createPolygonFeatureCollection`, but for points. */
export function createPointFeatureCollection(layerName: string) {
  const symbol = {
    type: 'corvanePMS',
    // An absolute URL, because the collection may leave this page. An image inside the script has a data URL.
    url: new URL(pin, document.baseURI).href,
    contentType: 'image/png',
    width: 24,
    height: 24,
    xoffset: 0,
    yoffset: 12,
  }
  return createCollection(layerName, 'corvaneGeometryPoint', {
    drawingInfo: {
      renderer: { field1: 'TYPEID', type: 'simple', description: '', value: '0', label: 'Stickpin', symbol },
    },
  })
}

function createCollection<Definition extends object>(
  name: string,
  geometryType: 'corvaneGeometryPolygon' | 'corvaneGeometryPoint',
  properties: Definition,
) {
  const layerDefinition = {
    objectIdField: 'OBJECTID',
    templates: [],
    type: 'Feature Layer',
    displayField: 'TITLE',
    visibilityField: 'VISIBLE',
    name,
    hasAttachments: false,
    typeIdField: 'TYPEID',
    capabilities: 'Query',
    types: [],
    geometryType,
    fields: createFields(),
    ...properties,
  }
  return { layerDefinition, featureSet: { features: [], geometryType } }
}
