import type { Attributes } from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import readRelated from 'corvane/layers/features/readRelated'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import readDescription from 'corvane/readDescription'
import type RelationshipQuery from 'corvane/tasks/RelationshipQuery'
import CSVUtils from 'kesto/CSVUtils'
import type { RowId } from 'kesto/controls/Grid'
import type MemoryStore from 'kesto/controls/grid/MemoryStore'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import { isEqual } from 'kesto/utils/values'
import { fieldsToRead } from 'rules/fields/getCodedValueName'
import type { FieldRecord, LayerEntry, PopupInfo } from './AttributeTableConfig'
import RecordsTable, { type RecordsTableOptions } from './RecordsTable'
import utils from './utils'

/** A relationship of a layer, and the related layer or table if the map has it. */
export interface Relationship {
  id: number
  relatedTableId: number
  name: string
  /** The ID field of the related table. If empty, it is read from the table's description. */
  objectIdField: string
  shipInfo?: LayerInfo | null
  /** Whether its records have been read. */
  opened?: boolean
  _relKey?: string
}

export interface RelationshipTableOptions extends RecordsTableOptions {
  relationship: Relationship
  configInfo?: LayerEntry | null
  originalInfo: LayerInfo
}

export interface RelatedRequest {
  layer?: FeatureLayer | null
  selectedIds?: RowId[] | null
}

type Definition = Omit<LayerDefinitionJSON, 'fields'> & { fields: FieldRecord[] }

/** The records of one related table that belong to selected records of another. */
export default class RelationshipTable extends RecordsTable {
  relationship: Relationship
  originalInfo: LayerInfo
  configedInfo: LayerEntry | null
  relatedTableUrl = ''
  tableDefinition: Definition | null = null
  /** The IDs of the records whose related records are shown. */
  _currentSelectedIds: RowId[] | null = null
  #request: RelatedRequest = {}

  constructor(options: RelationshipTableOptions) {
    super(options)
    this.relationship = options.relationship
    this.originalInfo = options.originalInfo
    this.configedInfo = options.configInfo ?? null
    const { classList, dataset } = this.domNode
    classList.add('kesto-widget-attributetable-relationship-table')
    dataset['originalinfoid'] = this.originalInfo.id
    dataset['configedinfoid'] = this.configedInfo?.id ?? ''
    this.own({ remove: () => (this.relationship.opened = false) })
  }

  protected get title(): string {
    return this.relationship.name
  }

  /** Reads the records that are related to `selectedIds`, unless they are already shown. */
  async startQuery({ layer, selectedIds }: RelatedRequest = {}): Promise<void> {
    if (!layer || !selectedIds?.length || isEqual(selectedIds, this._currentSelectedIds)) return
    if (!this.originalInfo.getUrl()) return
    this.#request = { layer, selectedIds: [...selectedIds] }
    // The old rows belong to other records, so disable the tools until the new ones have loaded.
    this.select([])
    this.tableCreated = false
    this._currentSelectedIds = null
    await this.read(
      async (signal) => {
        const definition = await this.readDefinition(signal)
        return { definition, ...(await this.readRelated(definition, signal)) }
      },
      ({ definition, rows, isComplete }) => this.show(definition, rows, isComplete),
    )
  }

  /** Reads the same related records again, and clears the selection. */
  override refresh(): Promise<void> {
    this._currentSelectedIds = null
    this.clearSelection()
    return this.startQuery(this.#request)
  }

  private async readDefinition(signal: AbortSignal): Promise<Definition> {
    const { relatedTableId, shipInfo } = this.relationship
    this.relatedTableUrl ||= this.originalInfo.getUrl()!.replace(/\/[^/?]+\/?(?=\?|$)/, `/${relatedTableId}`)
    const definition = await readDescription<Definition>(this.relatedTableUrl, { signal })
    // Copy the fields, because other tools share this description.
    const tableFields = definition?.fields?.map((field) => ({ ...field }))
    // Without fields, the table would never get any columns.
    if (!tableFields?.length) throw new Error()
    const key = tableFields.find(({ type }) => type?.endsWith('OID'))?.name
    this.relationship.objectIdField ||= definition.objectIdField || key || 'row'
    if (!shipInfo) return definition
    const fields =
      this.configedInfo?.layer.fields ?? utils.getConfigInfoFromLayerInfo(shipInfo).layer.fields ?? []
    const { fields: configured } = withLayerFieldNames({ fields }, tableFields)
    utils.merge(tableFields, configured, 'name', (field, { alias, show, format }) => {
      Object.assign(field, { alias: alias || field.alias, show, format })
    })
    return { ...definition, fields: utils.syncOrderWith(tableFields, configured, 'name') }
  }

  /** Reads all related records, even if the service returns few at a time, and sorts them by source record. */
  private async readRelated(definition: Definition, signal: AbortSignal) {
    const { layer, selectedIds } = this.#request
    const { fields, objectIdField } = definition
    const outFields = fields
      .filter(
        ({ name, type, show }) => show !== false || type === 'corvaneFieldTypeOID' || name === objectIdField,
      )
      .map(({ name }) => name)
    const query = {
      objectIds: selectedIds,
      relationshipId: this.relationship.id,
      returnGeometry: false,
      outFields: outFields.length ? fieldsToRead(outFields, definition) : ['*'],
    }
    const found = await readRelated(layer!, query as Partial<RelationshipQuery>, signal)
    const sources = [...found.records].sort(([a], [b]) => Number(a) - Number(b))
    const records = sources.flatMap(([, related]) => related.map(({ attributes }) => attributes))
    // Number records without an ID, because rows need a key.
    const rows = records.map((row, index) => ({ [this.relationship.objectIdField]: index, ...row }))
    return { rows, isComplete: found.isComplete }
  }

  private show(definition: Definition, rows: Attributes[], isComplete: boolean): void {
    this.relationship.opened = true
    if (!rows.length) {
      this.showNotice(String(this.nls['noRelatedRecords']))
      return
    }
    this.tableDefinition = definition
    const { fields, typeIdField, types } = definition
    const store = utils.generateMemoryStore(rows, this.relationship.objectIdField)
    const columns = utils.generateColumnsFromFields(this.popupInfo, fields, typeIdField, types, false)
    // Several selected records can have the same related record.
    this.createTable(Object.values(columns), store, store.data.length, false, isComplete)
    this._currentSelectedIds = this.#request.selectedIds ?? null
    this.emit('data-loaded', {})
  }

  private get popupInfo(): PopupInfo | null {
    return (this.relationship.shipInfo?.getPopupInfo() as PopupInfo | null | undefined) ?? null
  }

  override exportToCSV(fileName?: string): Promise<void> | undefined {
    const { grid, tableDefinition } = this
    if (!grid || !tableDefinition) return undefined
    const datas = this.selectionRows.length ? this.getSelectedRowsData() : (grid.store as MemoryStore).data
    return CSVUtils.exportCSVFromFeatureLayer(fileName || this.relationship.name, tableDefinition, {
      datas,
      fromClient: false,
      formatNumber: false,
      formatDate: true,
      formatCodedValue: true,
      outFields: this.getVisibleFields(tableDefinition.fields),
      popupInfo: this.popupInfo,
    })
  }
}
