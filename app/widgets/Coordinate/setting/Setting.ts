import readDescription from 'corvane/readDescription'
import LoadingShelter from 'kesto/controls/LoadingShelter'
import Message from 'kesto/controls/Message'
import SimpleTable, { type SimpleTableField } from 'kesto/controls/SimpleTable'
import SettingForm from 'kesto/SettingForm'
import srUtils from 'kesto/SpatialReference/srUtils'
import { getServices } from 'kesto/utils/geometry'
import completeSystems, { isComplete } from '../completeSystems'
import { nameOfUnit, type OutputSystem } from '../OutputSystem'
import Edit from './Edit'
import type texts from './nls/strings.json'

interface Config extends Record<string, unknown> {
  spatialReferences?: OutputSystem[]
  decimalPlaces?: number
  addSeparator?: boolean
}

type Row = HTMLTableRowElement

export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-coordinate-setting'

  private table = this.bound('spatialReferences', this.makeTable())
  decimalPlaces = this.bound(
    'decimalPlaces',
    this.numberBox('decimalPlaces', 'spinnerLabel', {
      value: 3,
      min: 0,
      max: 10,
      step: 1,
      autoCorrect: true,
    }),
  )
  addSeparator = this.bound('addSeparator', this.checkBox('addSeparator', 'separator'), {
    show: (isOn) => isOn !== false,
  })
  private shelter = this.own(new LoadingShelter({ hidden: true }))
  #version?: Promise<number | null>

  protected override complete(config: Config): Config | (() => Promise<Config>) {
    const { spatialReferences: systems = [] } = config
    if (systems.every(isComplete)) return config
    return async () => ({ ...config, spatialReferences: await completeSystems(systems, this.map) })
  }

  override startup(): void {
    super.startup()
    this.shelter.placeAt(this)
    this.listen(this.attached('add'), 'click', () => void this.openEditor())
    this.table.on('actions-edit', (row) => void this.openEditor(row))
    this.#version = this.readVersion()
  }

  private async openEditor(row?: Row): Promise<void> {
    const { nls, map, shelter } = this
    shelter.show()
    const [version] = await Promise.all([this.#version, srUtils.loadResource().catch(() => undefined)])
    shelter.hide()
    if (this.destroyed) return
    const edit = new Edit({ nls, map }, version ?? null)
    const popup = edit.openDialog({
      title: row ? nls.edit : nls.add,
      width: 480,
      onOk: () => {
        const system = edit.getConfig()
        if (this.table.putEntry(system, row).success) popup.close()
        else new Message({ text: `${system.label}:${nls.REPEATING_ERROR}` })
      },
    })
    if (row) void edit.setConfig({ ...this.table.entryOf(row)! })
    edit.wkid.focus()
  }

  private async readVersion(): Promise<number | null> {
    const url = this.appConfig.geometryService ?? getServices().geometryService
    try {
      if (!url) throw new Error('No geometry service is configured.')
      const { currentVersion } = await readDescription<{ currentVersion: number }>(url)
      return currentVersion
    } catch (error) {
      console.error(error)
      if (!this.destroyed) new Message({ text: this.nls.getVersionError })
      return null
    }
  }

  private makeTable(): SimpleTable<OutputSystem> {
    const textField = (
      name: keyof typeof texts,
      options: Partial<SimpleTableField> = {},
    ): SimpleTableField => ({
      name,
      title: this.nls[name],
      type: 'text',
      ...options,
    })
    const fields = [
      textField('wkid', { unique: true, width: 130 }),
      textField('label'),
      textField('outputUnit', { width: 190 }),
      ...(['transformationWkid', 'transformationLabel', 'transformForward'] as const).map((name) =>
        textField(name, { hidden: true }),
      ),
      textField('actions', { type: 'actions', actions: ['up', 'down', 'edit', 'delete'], width: 130 }),
    ]
    const toRow = (system: OutputSystem) => ({
      ...system,
      outputUnit: nameOfUnit(system.outputUnit, this.nls),
    })
    return this.own(new SimpleTable({ fields, toRow, selectable: false }, this.attached('table')))
  }
}
