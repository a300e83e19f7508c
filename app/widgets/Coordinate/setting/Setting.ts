import request from 'corvane/request'
import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import LoadingShelter from 'kesto/controls/LoadingShelter'
import Message from 'kesto/controls/Message'
import SimpleTable, { type SimpleTableField } from 'kesto/controls/SimpleTable'
import srUtils from 'kesto/SpatialReference/srUtils'
import { getServices } from 'kesto/utils/geometry'
import { nameOfUnit, type OutputSystem } from '../OutputSystem'
import Edit from './Edit'

interface Config extends Record<string, unknown> {
  spatialReferences?: OutputSystem[]
  decimalPlaces?: number
  addSeparator?: boolean
}

type Row = HTMLTableRowElement

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-coordinate-setting'

  declare config: Config
  private table = this.makeTable()
  private decimalPlaces = this.attached<HTMLInputElement>('decimalPlaces')
  private addSeparator = this.checkBox('addSeparator', 'separator')
  private shelter = this.own(new LoadingShelter({ hidden: true }))
  private systems = new WeakMap<Row, OutputSystem>()
  #version?: Promise<number | null>

  override startup(): void {
    super.startup()
    this.shelter.placeAt(this)
    this.listen(this.attached('add'), 'click', () => void this.openEditor())
    this.table.on('actions-edit', (row) => void this.openEditor(row))
    this.#version = this.readVersion()
    this.setConfig(this.config)
  }

  override setConfig(config: Config): void {
    this.config = config
    this.table.clear()
    for (const system of config.spatialReferences ?? []) this.keep(system)
    this.decimalPlaces.value = String(config.decimalPlaces ?? 3)
    this.addSeparator.setValue(config.addSeparator !== false)
  }

  override getConfig(): Config {
    const { min, max, valueAsNumber } = this.decimalPlaces
    const places = Math.min(Number(max), Math.max(Number(min), Math.round(valueAsNumber)))
    this.config.spatialReferences = this.table.getRows().map((row) => this.systems.get(row)!)
    if (!Number.isNaN(places)) this.config.decimalPlaces = places
    this.config.addSeparator = this.addSeparator.getValue()
    return this.config
  }

  /** Puts a system into its line, or a new one at the end; false when another line has it. */
  private keep(system: OutputSystem, row?: Row): boolean {
    const data = { ...system, outputUnit: nameOfUnit(system.outputUnit, this.nls) }
    const { success, tr } = row ? this.table.editRow(row, data) : this.table.addRow(data)
    if (tr) this.systems.set(tr, system)
    return success
  }

  private async openEditor(row?: Row): Promise<void> {
    const { nls, map, shelter } = this
    shelter.show()
    const [version] = await Promise.all([this.#version, srUtils.loadResource().catch(() => undefined)])
    shelter.hide()
    if (this.destroyed) return
    const edit = new Edit({ nls, map }, version ?? null)
    const popup = edit.openDialog({
      title: String(row ? nls['edit'] : nls['add']),
      width: 480,
      onOk: () => {
        const system = edit.getConfig()
        if (this.keep(system, row)) popup.close()
        else new Message({ message: `${system.label}:${nls['REPEATING_ERROR']}` })
      },
    })
    if (row) void edit.setConfig({ ...this.systems.get(row)! })
    edit.wkid.focus()
  }

  private async readVersion(): Promise<number | null> {
    const url = this.appConfig.geometryService ?? getServices().geometryService
    try {
      if (!url) throw new Error('There is no geometry service.')
      const { currentVersion } = await request<{ currentVersion: number }>({ url, content: { f: 'json' } })
      return currentVersion
    } catch (error) {
      console.error(error)
      if (!this.destroyed) new Message({ message: String(this.nls['getVersionError']) })
      return null
    }
  }

  private makeTable(): SimpleTable {
    const text = (name: string, more: Partial<SimpleTableField> = {}): SimpleTableField => ({
      ...{ name, title: String(this.nls[name]), type: 'text' },
      ...more,
    })
    const fields = [
      text('wkid', { unique: true, width: 130 }),
      text('label'),
      text('outputUnit', { width: 190 }),
      ...['transformationWkid', 'transformationLabel', 'transformForward'].map((name) =>
        text(name, { hidden: true }),
      ),
      text('actions', { type: 'actions', actions: ['up', 'down', 'edit', 'delete'], width: 130 }),
    ]
    return this.own(new SimpleTable({ fields, selectable: false }, this.attached('table')))
  }
}
