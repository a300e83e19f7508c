import { domainOf, fieldOf, typeOf } from 'rules/fields/getCodedValueName'
import type { GeometryTypeName } from '../../geometry/jsonUtils'
import type Graphic from '../../graphic'
import kernel from '../../kernel'
import { urlToObject } from '../../urlUtils'
import type Domain from '../Domain'
import type FeatureTemplate from '../FeatureTemplate'
import type FeatureType from '../FeatureType'
import type Field from '../Field'
import GraphicsLayer, { type GraphicsLayerEvents } from '../GraphicsLayer'
import type LabelClassJSON from '../labels/LabelClassJSON'
import {
  applyDefinition,
  type EditFieldsInfo,
  type FeatureCollectionJSON,
  type LayerDefinitionJSON,
  type OwnershipRules,
  type Relationship,
} from './description'

/** A layer of features, with the properties that come from its description. */
export default abstract class DescribedLayer<
  Events extends GraphicsLayerEvents = GraphicsLayerEvents,
> extends GraphicsLayer<Events> {
  layerId: number | null = null
  version: number | null = null
  type = 'Feature Layer'
  description = ''
  geometryType: GeometryTypeName | null = null
  fields: Field[] = []
  objectIdField = ''
  globalIdField = ''
  displayField = ''
  typeIdField: string | null = null
  types: FeatureType[] = []
  templates: FeatureTemplate[] = []
  relationships: Relationship[] = []
  hasAttachments = false
  /** How its features are labeled; null without labels. */
  labelingInfo: LabelClassJSON[] | null = null
  /** Whether its shapes have M values, which the page doesn't keep. */
  hasM = false
  capabilities = ''
  maxRecordCount = 1000
  editFieldsInfo: EditFieldsInfo | null = null
  ownershipBasedAccessControlForFeatures: OwnershipRules | null = null
  allowGeometryUpdates = true
  /** Whether new features can be sent with their own global IDs. */
  supportsGlobalIds = false
  /** Whether the service can reject an edit if the feature has changed since the page read it. */
  supportsStamps = false
  supportsStatistics = false
  supportsAdvancedQueries = false
  advancedQueryCapabilities: Record<string, boolean | undefined> = {}

  #definition: LayerDefinitionJSON = {}

  protected applyDefinition(json: LayerDefinitionJSON): void {
    applyDefinition(this as unknown as DescribedLayer, json)
    this.#definition = json
  }

  override readonly hasRecords: boolean = true

  override get hasLegend(): boolean {
    return true
  }

  /** The service's URL and the parameters that are part of every request. */
  get _url() {
    return this.url ? urlToObject(this.url) : null
  }

  /** Whether the features are on a service, and not in the page itself. */
  readonly hasService: boolean = false

  /** The features that the page itself has, for layers without a service. */
  get _localFeatures(): Graphic[] {
    return this.graphics
  }

  /** The condition that features must meet to be shown. */
  abstract getDefinitionExpression(): string | null

  /** The layer's description as JSON. */
  get _json(): string {
    return JSON.stringify(this.#definition)
  }

  /** The credential of the user who is signed in to the service. */
  get credential() {
    return this.url ? (kernel.id.findCredential(this.url) ?? null) : null
  }

  /** The field that identifies the layer's records; empty if the service doesn't reveal it. */
  get _idField(): string {
    return this.getField(this.objectIdField)?.name ?? ''
  }

  getField(name: string): Field | undefined {
    return fieldOf(this.fields, name)
  }

  /** A field's domain. With a feature, the one that the field has for the feature's type. */
  getDomain(name: string, { feature }: { feature?: Graphic } = {}): Domain | null {
    return domainOf(this.getField(name) ?? { name }, feature && this.getType(feature))
  }

  getType({ attributes }: Graphic): FeatureType | undefined {
    const { typeIdField } = this
    return typeIdField ? typeOf(attributes[typeIdField], this.types) : undefined
  }

  /** A feature collection from which the layer can be created again. */
  toJson(): FeatureCollectionJSON {
    const { geometryType, graphics } = this
    const drawingInfo = { ...this.#definition.drawingInfo, renderer: this.renderer?.toJson() }
    return {
      layerDefinition: { ...this.#definition, drawingInfo },
      featureSet: { geometryType, features: graphics.map((graphic) => graphic.toJson()) },
    }
  }
}
