/** Where the name in a report comes from: the sign-in, the configuration, or a field in the form. */
export type ReportedBy = 'logon' | 'default' | 'user'

/** A layer of the web map for which users can report errors. */
export interface ReportLayer {
  /** The layer's title in the web map. */
  label: string
  /** The layer's ID in the web map. */
  id: string
  /** The layer's name in the list and in reports. */
  alias: string
  show: boolean
  layerType: string
  url?: string
}

export default interface ReportConfig extends Record<string, unknown> {
  /** The URL of a map service's review extension. */
  vqsUrl?: string
  sessionID?: number | string
  layers?: ReportLayer[]
  includeReportedBy?: ReportedBy | ''
  defaultUserName?: string
}
