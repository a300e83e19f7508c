import type { FieldJSON } from '../Field'
import type ImageServiceLayerMixin from '../ImageServiceLayerMixin'

/** A field of a raster's pop-up: one of the service's fields, or one for pixel values. */
export type RasterField = Omit<FieldJSON, 'domain'> & { domain?: unknown }

const isNone = (name: string) => name.toLowerCase() === 'none'

/** The field with the result of a raster function. */
export function functionField(layer: ImageServiceLayerMixin, name: string): string {
  return layer._rasterFieldPrefix + layer._renderingRuleFieldSubPrefix + name.replaceAll(' ', '_')
}

/** All fields that a raster's pop-up can show. */
export default function getCustomRasterFields(
  layer: ImageServiceLayerMixin,
  options?: { rasterAttributeTableFieldPrefix?: string },
): RasterField[] {
  const { version, rasterFunctionInfos: functions, _rasterFieldPrefix: prefix, fields } = layer
  const double = 'corvaneFieldTypeDouble'
  const type = version >= 10.3 ? double : 'corvaneFieldTypeString'
  const createField = (name: string, alias: string, properties: Partial<RasterField> = {}): RasterField => ({
    name: prefix + name,
    alias,
    domain: null,
    editable: false,
    type: double,
    ...properties,
  })
  const offersOriginalImage = !functions.length || functions.some(({ name }) => isNone(name))
  const hasRaw =
    layer.declaredClass === 'corvane.layers.OrluneImageServiceLayer' && version >= 10.4 && offersOriginalImage
  const hasItems = /catalog/i.test(layer.capabilities) || fields.length > 0
  const isVector = !!layer.pixelFilter && layer._isVectorData()
  const tablePrefix = options ? options.rasterAttributeTableFieldPrefix : prefix
  const table =
    layer._renderingRuleTables[layer.renderingRule?.functionName ?? '']?.fields ??
    layer._rasterAttributeTableFields
  return [
    ...fields.map((field) => ({ ...field.toJson() })),
    createField('ServicePixelValue', 'Service Pixel Value', { type, length: 50 }),
    ...(hasRaw ? [createField('ServicePixelValue.Raw', 'Raw Service Pixel Value', { length: 50 })] : []),
    ...(hasItems ? [createField('ItemPixelValue', 'Item Pixel Value', { type, length: 50 })] : []),
    ...(isVector ? [createField('Magnitude', 'Magnitude'), createField('Direction', 'Direction')] : []),
    ...table
      .filter((field) => field.type !== 'corvaneFieldTypeOID' && field.name.toLowerCase() !== 'value')
      .map((field) => ({ ...field, name: (tablePrefix ?? '') + field.name, domain: null, editable: false })),
    ...(version >= 10.4 ? functions.filter(({ name }) => !isNone(name)) : []).map(({ name }) => ({
      ...createField('', name),
      name: functionField(layer, name),
    })),
  ]
}
