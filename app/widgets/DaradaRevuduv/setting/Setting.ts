import ReviewerResultsTask from 'corvane/tasks/vettra/ReviewerResultsTask'
import type ReviewerSession from 'corvane/tasks/vettra/ReviewerSession'
import Message from 'kesto/controls/Message'
import SimpleTable from 'kesto/controls/SimpleTable'
import SettingForm from 'kesto/SettingForm'
import showMissingLayers from 'kesto/showMissingLayers'
import removeOwnHost from 'kesto/utils/removeOwnHost'
import type ReportConfig from '../ReportConfig'
import type { ReportLayer } from '../ReportConfig'
import { findStoredEntries, getReportableLayers } from '../reportLayers'
import type texts from './nls/strings.json'

/** Sets where reports are sent, for which layers, and how the reporter's name is determined. */
export default class Setting extends SettingForm<ReportConfig, typeof texts> {
  static override baseClass = 'vqs-widget-report-feature-setting'

  protected override needsMap = true
  vqsUrl = this.bound('vqsUrl', this.textBox('vqsUrl', 'vqsUrl', { trim: true }), { store: removeOwnHost })
  defaultSessionSelect = this.attached<HTMLSelectElement>('defaultSessionSelect')
  layerTable = this.own(
    new SimpleTable<ReportLayer>(
      {
        fields: [
          { name: 'label', title: this.nls.label, type: 'text', width: '40%' },
          {
            name: 'alias',
            title: this.nls.alias,
            type: 'text',
            width: '40%',
            editable: true,
            class: 'symbol',
          },
          { name: 'show', title: this.nls.show, type: 'checkbox', class: 'show' },
        ],
      },
      this.attached('tableLayerInfos'),
    ),
  )
  includeReportedBy = this.bound(
    'includeReportedBy',
    this.createRadioGroup('reportedBy', {
      logon: 'getCurrentUser',
      default: 'getDefaultUser',
      user: 'getUser',
    }),
    { show: (mode) => mode || 'logon' },
  )
  defaultUserName = this.bound(
    'defaultUserName',
    this.textBox('defaultUserName', 'revTechName', { trim: true }),
  )
  /** Stored settings of layers that the map doesn't have. */
  #missingLayers: ReportLayer[] = []
  /** The URL of the service whose sessions are listed. */
  #listedUrl = ''

  override postCreate(): void {
    super.postCreate()
    this.vqsUrl.inputNode.dir = 'ltr'
    this.bound('sessionID', this.defaultSessionSelect, {
      show: (id) => this.#listStoredSession(id),
      store: (id) => (id === String(this.config.sessionID) ? undefined : Number(id)),
    })
    this.bound('layers', {
      getValue: () => this.#layers,
      setValue: (stored: ReportLayer[]) => this.#listLayers(stored),
    })
    this.listen(this.attached('btnSetSource'), 'click', () => this.populateSessionNames(this.vqsUrl.value))
    const userNameNode = this.attached('userNameSettings')
    userNameNode.hidden = true
    this.includeReportedBy.on('change', ({ value }) => {
      userNameNode.hidden = value !== 'default'
    })
  }

  /** Requires a session of the current service. Otherwise, reports would end up in someone else's session. */
  override getConfig(): ReportConfig | false {
    const { nls, vqsUrl, defaultSessionSelect, includeReportedBy, defaultUserName } = this
    if (!this.isFilled) return super.getConfig()
    if (!vqsUrl.value) return reportInvalid(nls.warning, vqsUrl)
    if (!defaultSessionSelect.value || vqsUrl.value !== this.#listedUrl)
      return reportInvalid(nls.noSessionName, defaultSessionSelect)
    if (includeReportedBy.value === 'default' && !defaultUserName.value)
      return reportInvalid(nls.noUserName, defaultUserName)
    return super.getConfig()
  }

  /** Lists a service's sessions, and selects the stored one if it exists. */
  populateSessionNames(url: string): void {
    const { defaultSessionSelect: select, config } = this
    if (url !== this.#listedUrl) select.replaceChildren()
    this.stopLoading(this.attached('sessionsNode'))
    if (!url) return
    const loadSessions = async () =>
      (await new ReviewerResultsTask(url).getReviewerSessions()).reviewerSessions
    const show = (sessions: ReviewerSession[]) => {
      const selected = select.value || String(config.sessionID)
      select.replaceChildren(
        ...sessions.map((session) => new Option(session.toString(), String(session.sessionId))),
      )
      select.value = selected
      this.#listedUrl = url
    }
    void this.load(loadSessions, show, this.attached('sessionsNode'))
  }

  /** Lists the stored session, so that it is kept even if its service doesn't respond. */
  #listStoredSession(id: ReportConfig['sessionID']): string {
    const { vqsUrl = '' } = this.config
    this.#listedUrl = vqsUrl
    this.defaultSessionSelect.replaceChildren(...(id == null ? [] : [new Option(String(id))]))
    this.populateSessionNames(vqsUrl)
    return String(id ?? '')
  }

  #listLayers(stored: ReportLayer[] = []): void {
    this.attached('tableNoLayersError').hidden = !!this.map.itemInfo?.itemData.operationalLayers?.length
    const listed = getReportableLayers(this.map, stored)
    const entries = findStoredEntries(this.map, stored)
    this.layerTable.setValue(listed)
    this.#setMissing(stored.filter((_, index) => !listed.some(({ id }) => id === entries[index]?.id)))
  }

  #setMissing(missing: ReportLayer[]): void {
    this.#missingLayers = missing
    const names = missing.map(({ alias, label, id }) => label || alias || id)
    showMissingLayers(this.attached('missingLayersNode'), names, () => this.#setMissing([]))
  }

  get #layers(): ReportLayer[] {
    const { layerTable } = this
    const listed = layerTable.getRows().map((row) => {
      const { alias, show } = layerTable.getRowData(row) as unknown as ReportLayer
      return { ...layerTable.entryOf(row)!, alias, show }
    })
    return [...listed, ...this.#missingLayers]
  }
}

/** Shows a message. When it is closed, the focus returns to the field. */
function reportInvalid(message: string, field: { focus(): void }): false {
  field.focus()
  new Message({ text: message })
  return false
}
