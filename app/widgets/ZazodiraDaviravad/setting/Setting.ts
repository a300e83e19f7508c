import Message from 'kesto/controls/Message'
import SimpleTable from 'kesto/controls/SimpleTable'
import SettingForm from 'kesto/SettingForm'
import removeOwnHost from 'kesto/utils/removeOwnHost'
import defaults from '../config.json'
import type DashboardConfig from '../DashboardConfig'
import type { DashboardFieldInfo } from '../DashboardConfig'
import loadCountedFields from '../loadCountedFields'
import type texts from './nls/strings.json'

/** Sets the review service, the fields to count by, and the services for selecting areas. */
export default class Setting extends SettingForm<DashboardConfig, typeof texts> {
  static override baseClass = 'vqs-widget-dashboard-setting'
  static override defaults = defaults

  vqsSOEURL = this.urlBox('vqsSOEURL')
  selectUrl = this.urlBox('selectUrl')
  selectMapUrl = this.urlBox('selectMapUrl')
  geometryServiceURL = this.urlBox('geometryServiceURL')
  chartDataSections = this.bound(
    'numberChartSections',
    this.numberBox('chartDataSections', 'chartSection', {
      min: 1,
      step: 1,
      value: defaults.numberChartSections,
      required: true,
      invalidMessage: this.nls.warning,
    }),
    { show: (count) => Number(count) || undefined },
  )
  includeGeoFilter = this.bound(
    'includeGeographicFilter',
    this.checkBox('includeGeoFilter', 'selectByGeography', {
      onChange: (isIncluded) => this.#showGeoSettings(isIncluded),
    }),
    // Without this setting, users can select areas if a layer for them is configured.
    { show: (text) => (text ? text === 'true' : !!this.config.selectUrl), store: String },
  )
  displayFieldsTable = this.own(
    new SimpleTable(
      {
        selectable: false,
        fields: [
          { name: 'isDefault', title: this.nls.defaultColumn, type: 'radio', width: 100 },
          { name: 'isVisible', title: this.nls.visibleColumn, type: 'checkbox', width: 110 },
          { name: 'dashboardFieldName', title: this.nls.fieldNameColumn, type: 'text' },
          { name: 'alias', title: this.nls.aliasColumn, type: 'text', editable: true },
        ],
      },
      this.attached('displayFieldsTable'),
    ),
  )

  override postCreate(): void {
    super.postCreate()
    this.#showGeoSettings(false)
    this.bound('dashboardFieldNames', {
      getValue: () => this.#fields,
      setValue: (stored: DashboardFieldInfo[] = []) => {
        // Stored fields stay if the service doesn't respond.
        this.#showFields(stored)
        this.getDashboardFieldInfos(this.config.vqsSOEURL, stored)
      },
    })
    this.listen(this.attached('btnSetSource'), 'click', () => {
      this.displayFieldsTable.clear()
      this.getDashboardFieldInfos(this.vqsSOEURL.value, [])
    })
  }

  override getConfig(): DashboardConfig | false {
    if (!this.isFilled) return super.getConfig()
    const { nls } = this
    const fields = this.#fields
    const defaultField = fields.find(({ isDefault }) => isDefault)
    const warning = !fields.some(({ isVisible }) => isVisible)
      ? nls.selectFieldWarning
      : !defaultField
        ? nls.includeDefaultFieldName
        : !defaultField.isVisible && nls.defaultFieldNotVisible
    if (!warning) return super.getConfig()
    new Message({ text: warning })
    return false
  }

  /** Lists the fields that a service counts by, with their stored settings. */
  getDashboardFieldInfos(url = '', stored: DashboardFieldInfo[] = []): void {
    const container = this.attached('dashboardFieldNameInfos')
    this.stopLoading(container)
    if (!url) return
    void this.load(
      () => loadCountedFields(url, stored),
      (fields) => this.#showFields(fields),
      container,
    )
  }

  #showFields(fields: DashboardFieldInfo[]): void {
    this.displayFieldsTable.clear()
    for (const field of fields) this.displayFieldsTable.addRow({ ...field })
  }

  get #fields(): DashboardFieldInfo[] {
    const rows = this.displayFieldsTable.getData() as unknown as DashboardFieldInfo[]
    return rows.map(({ dashboardFieldName, alias, isVisible, isDefault }) => ({
      dashboardFieldName,
      alias,
      isVisible,
      isDefault,
    }))
  }

  #showGeoSettings(isShown: boolean): void {
    this.attached('geoFilterSettings').hidden = !isShown
  }

  private urlBox(name: 'vqsSOEURL' | 'selectUrl' | 'selectMapUrl' | 'geometryServiceURL') {
    const box = this.textBox(name, name, { trim: true })
    box.inputNode.dir = 'ltr'
    return this.bound(name, box, { store: removeOwnHost })
  }
}
