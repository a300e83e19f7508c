/*
 * Ties the ID field, the transformation field and the unit list together, so that a new ID updates
 * the name, the OK button, the transformation and the available units. `setConfig` has to load the
 * table of systems before it fills the fields, because their change handlers look up IDs in it.
 * `getConfig` reads the fields back and lets `completeSystem` derive the rest.
 */
import type { SettingOptions } from 'kesto/BaseWidgetSetting'
import EntryEditor from 'kesto/EntryEditor'
import srUtils from 'kesto/SpatialReference/srUtils'
import make from 'toolkit/make'
import { readNumber } from 'toolkit/numbers'
import type ValidationTextBox from 'toolkit/ValidationTextBox'
import completeSystem from '../completeSystem'
import { nameOfUnit, type OutputSystem } from '../OutputSystem'
import template from './Edit.html?raw'
import type texts from './nls/strings.json'

const linearUnits = [
  ...['INCHES', 'FOOT', 'YARDS', 'MILES', 'NAUTICAL_MILES'],
  ...['MILLIMETERS', 'CENTIMETERS', 'METER', 'KILOMETERS', 'DECIMETERS'],
]
const angularUnits = ['DECIMAL_DEGREES', 'DEGREE_MINUTE_SECONDS']
const gridReferences = ['MGRS', 'USNG']

/** Edits a coordinate system. The dialog's OK button is only available if the system exists. */
export default class Edit extends EntryEditor<typeof texts> {
  static override baseClass = 'kesto-coordinate-edit'
  static override templateString = template

  /** The version of the geometry service, or null if it is unknown. */
  version: number | null = null
  /** The first version that supports datum transformations. */
  enhanceVersion = 10.1
  /**
   * The last ID that was handled. Comparing with it tells a new system from the same one entered
   * again.
   */
  currentWkid: number | null = null
  wkid = this.createIdBox('wkid', 'WKID', 'warning')
  transformationWkid = this.createIdBox('transformationWkid', this.nls.tWKIDPlaceHolder, 'tfWarning')
  outputUnit = this.attached<HTMLSelectElement>('outputUnit')
  transformForward = this.checkBox('transformForward', 'forward')
  _config: OutputSystem | null = null
  private wkidLabel = this.attached('wkidLabel')
  private transformationLabel = this.attached('transformationLabel')
  private transformDiv = this.attached('transformDiv')

  constructor(options: SettingOptions, version: number | null) {
    super(options)
    this.version = version
    // An unknown version counts as 0, so that transformations are not offered.
    const hasTransformations = (this.version ?? 0) >= this.enhanceVersion
    this.attached('enhanceVersionDiv').hidden = !hasTransformations
    this.attached('olderVersionDiv').hidden = hasTransformations
    this.transformForward.domNode.hidden = true
    this.wkid.on('change', ({ value }) => this.onWkidChange(value))
    this.transformationWkid.on('change', ({ value }) => this.ontfWkidChange(value))
    this.listen(this.wkid.inputNode, 'input', () => this.showNameWhileTyping())
    this._adjustUnitOption()
  }

  override async setConfig(config: OutputSystem & Record<string, unknown>): Promise<void> {
    // The copy supplies the stored unit when the unit list is rebuilt.
    this._config = { ...config }
    try {
      await srUtils.loadResource()
    } catch {
      // The error is already in the console. Without the table, systems have no names.
      return
    }
    const wkid = toInteger(config.wkid)
    // Set this before the field, so that the change handler doesn't take the stored ID for a new
    // one.
    this.currentWkid = wkid
    this.wkid.value = String(wkid)
    // Set this after the field, because its change handler writes the table's name here, and the
    // stored label should win.
    this.wkidLabel.textContent = config.label
    const transformationWkid = toInteger(config.transformationWkid)
    if (!Number.isNaN(transformationWkid)) this.transformationWkid.value = String(transformationWkid)
    this.transformationLabel.textContent = config.transformationLabel || this.nls.tName
    this.transformForward.setValue(String(config.transformForward) === 'true')
  }

  /**
   * An invalid text is replaced by an empty one. The empty value passes the check below and resets
   * everything that depends on the ID.
   */
  onWkidChange(value: string): void {
    const wkid = toInteger(value)
    const isValid = !!srUtils.isValidWkid(wkid)
    if (!isValid && value) {
      // This calls `onWkidChange` again, with an empty value.
      this.wkid.value = ''
      return
    }
    this.showName(wkid)
    // A transformation is only needed between systems with different spheroids.
    const needsTransformation = isValid && !srUtils.isSameSpheroid(wkid, this.mapWkid)
    this.transformDiv.hidden = !needsTransformation
    // Don't clear a field that is already empty, because that would show a warning.
    const { transformationWkid } = this
    // A transformation belongs to one pair of systems, so a new ID drops it even if the new system
    // needs one too. Entering 4326 again while `currentWkid` is 4326 keeps it.
    if (transformationWkid.value && (!needsTransformation || wkid !== this.currentWkid))
      transformationWkid.value = ''
    // The comparison above needs the old ID, and the unit list below needs the new one.
    this.currentWkid = wkid
    this._adjustUnitOption()
  }

  /** Shows the system's name before the user leaves the field. */
  private showNameWhileTyping(): void {
    // Only a valid ID is passed on. With an unfinished one, `onWkidChange` would empty the field
    // while the user is typing, so just the name and the OK button are reset.
    const { value } = this.wkid
    if (srUtils.isValidWkid(toInteger(value))) this.onWkidChange(value)
    else this.showName(Number.NaN)
  }

  private showName(wkid: number): void {
    this.wkidLabel.textContent = srUtils.getSRLabel(wkid) ?? this.nls.cName
    this.allowOk(!!srUtils.isValidWkid(wkid))
  }

  /** Lists the units in which the system can be shown. */
  _adjustUnitOption(): void {
    const wkid = this.currentWkid ?? Number.NaN
    const isGeographic = srUtils.isGeographicCS(wkid)
    // In the map's own system, degrees are only available for Web Mercator.
    const isAngular = isGeographic || !this._isDefaultSR() || srUtils.isWebMercator(wkid)
    // A geographic system such as 4326 gets angles and grid references, but no lengths. The map's
    // own projected system gets only lengths, unless it is Web Mercator. Other projected systems
    // get all three groups.
    const groups = [isGeographic ? [] : linearUnits, ...(isAngular ? [angularUnits, gridReferences] : [])]
    // The unit that was selected here takes precedence over the stored one.
    const selectedUnit = this.outputUnit.value || this._config?.outputUnit
    this.outputUnit.replaceChildren(
      new Option(this.nls.Default, ''),
      ...groups
        .filter((units) => units.length)
        .flatMap((units) => [
          make('hr'),
          ...units.map((unit) => new Option(nameOfUnit(unit, this.nls), unit)),
        ]),
    )
    if (selectedUnit) this.outputUnit.value = selectedUnit
    // Assigning a unit that isn't listed leaves nothing selected, for example METER after a change
    // to 4326. The default entry is selected then.
    if (this.outputUnit.selectedIndex < 0) this.outputUnit.value = ''
  }

  /**
   * Works like `onWkidChange`: an invalid text is cleared, and the empty value then restores the
   * placeholder name and hides the direction, which has no meaning without a transformation.
   */
  ontfWkidChange(value: string): void {
    const wkid = toInteger(value)
    const isValid = !!srUtils.isValidTfWkid(wkid)
    if (!isValid && value) {
      this.transformationWkid.value = ''
      return
    }
    const name = isValid ? srUtils.getTransformationLabel(wkid) : this.nls.tName
    this.transformationLabel.textContent = String(name)
    this.transformForward.domNode.hidden = !isValid
  }

  override getConfig(): OutputSystem & Record<string, unknown> {
    const transformationWkid = toInteger(this.transformationWkid.value)
    const system = {
      wkid: this.wkid.value,
      label: this.wkidLabel.textContent!,
      outputUnit: this.outputUnit.value,
      transformationWkid: Number.isNaN(transformationWkid) ? null : transformationWkid,
      transformationLabel: this.transformationLabel.textContent!,
      transformForward: this.transformForward.getValue(),
    }
    // An empty `outputUnit` stands for the default entry, and `completeSystem` replaces it with
    // the system's own unit. It also standardizes the ID and adds the options, while the
    // transformation's fields are kept as they are.
    return { ...completeSystem(system, this.map.spatialReference.wkid ?? 0) }
  }

  /** Whether the entered system is the map's own. */
  _isDefaultSR(): boolean {
    // An empty or invalid ID counts as another system, so `_adjustUnitOption` doesn't restrict the
    // units for it.
    const wkid = toInteger(this.wkid.value)
    return !!srUtils.isValidWkid(wkid) && !!srUtils.isSameSR(wkid, this.mapWkid)
  }

  private get mapWkid(): number {
    // Both sides of a comparison need standardized IDs, because one system can have several.
    return srUtils.standardizeWkid(this.map.spatialReference.wkid ?? 0)
  }

  private createIdBox(attachPoint: string, label: string, warning: keyof typeof texts): ValidationTextBox {
    const options = { required: true, trim: true, placeholder: label, label }
    const box = this.textBox(attachPoint, '', { ...options, invalidMessage: this.nls[warning] })
    // This only suggests a keyboard with digits. Other text can still be entered, so the change
    // handlers have to check it.
    box.inputNode.inputMode = 'numeric'
    return box
  }
}

/**
 * Drops decimals, so 4326.7 becomes 4326. NaN passes through unchanged, and callers test for it
 * where a missing ID matters.
 */
function toInteger(value: unknown): number {
  return Math.trunc(readNumber(String(value)))
}
