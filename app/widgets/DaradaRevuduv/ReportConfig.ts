/** How the form learns who reports: from the sign-in, from the configuration, or by asking. */
export type ReportedBy = 'logon' | 'default' | 'user'

/** A layer of the web map that errors may be reported in. */
export interface ReportLayer {
  /** Its title in the web map. */
  label: string
  /** Its id there. */
  id: string
  /** What people choose it by, and what a report names. */
  alias: string
  show: boolean
  layerType: string
  url?: string
}

export default interface ReportConfig extends Record<string, unknown> {
  /** The review extension of a map service. */
  vqsUrl?: string
  sessionID?: number | string
  layers?: ReportLayer[]
  includeReportedBy?: ReportedBy | ''
  defaultUserName?: string
}
