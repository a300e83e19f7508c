import { domainOf, typeOf } from 'rules/fields/codeName'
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
  type EditFieldsInfo,
  type FeatureCollectionJSON,
  type LayerDefinitionJSON,
  type OwnershipRules,
  type Relationship,
  takeDefinition,
} from './description'

/** What a layer of features knows of its data from the description. */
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
  /** How its features are named on the map; null without names. */
  labelingInfo: LabelClassJSON[] | null = null
  /** Its shapes carry measures, which the page doesn't know. */
  hasM = false
  capabilities = ''
  maxRecordCount = 1000
  editFieldsInfo: EditFieldsInfo | null = null
  ownershipBasedAccessControlForFeatures: OwnershipRules | null = null
  allowGeometryUpdates = true
  /** New features may bring their global ids with them. */
  takesGlobalIds = false
  /** The service can tell while it saves whether a feature is still as the page has seen it. */
  givesStamps = false
  supportsStatistics = false
  supportsAdvancedQueries = false
  advancedQueryCapabilities: Record<string, boolean | undefined> = {}

  #definition: LayerDefinitionJSON = {}

  protected takeDefinition(json: LayerDefinitionJSON): void {
    takeDefinition(this as unknown as DescribedLayer, json)
    this.#definition = json
  }

  override readonly hasRecords: boolean = true

  override get hasLegend(): boolean {
    return true
  }

  /** The service's address and the parameters that go with every request. */
  get _url() {
    return this.url ? urlToObject(this.url) : null
  }

  /** Whether a service holds the features, and not the page itself. */
  readonly isServed: boolean = false

  /** What the page knows of the layer's features, where no service can be asked. */
  get _held(): Graphic[] {
    return this.graphics
  }

  /** The condition by which it shows its features. */
  abstract getDefinitionExpression(): string | null

  /** The description's text. */
  get _json(): string {
    return JSON.stringify(this.#definition)
  }

  /** Who is signed in at the service. */
  get credential() {
    return this.url ? (kernel.id.findCredential(this.url) ?? null) : null
  }

  /** The field that tells its records apart; empty where the service keeps it to itself. */
  get _ownKey(): string {
    return this.getField(this.objectIdField)?.name ?? ''
  }

  getField(name: string): Field | undefined {
    const wanted = name.toLowerCase()
    return this.fields.find((field) => field.name.toLowerCase() === wanted)
  }

  /** A field's domain, or the one that it has for a feature's type. */
  getDomain(name: string, { feature }: { feature?: Graphic } = {}): Domain | null {
    return domainOf(this.getField(name) ?? { name }, feature && this.getType(feature))
  }

  getType({ attributes }: Graphic): FeatureType | undefined {
    const { typeIdField } = this
    return typeIdField ? typeOf(attributes[typeIdField], this.types) : undefined
  }

  /** The collection that the layer can be made from again. */
  toJson(): FeatureCollectionJSON {
    const { geometryType, graphics } = this
    const drawingInfo = { ...this.#definition.drawingInfo, renderer: this.renderer?.toJson() }
    return {
      layerDefinition: { ...this.#definition, drawingInfo },
      featureSet: { geometryType, features: graphics.map((graphic) => graphic.toJson()) },
    }
  }
}
