import type { ToolDefinition } from './toolSettings'

/** A tool that the widget offers, and how. */
export interface ToolEntry {
  name: string
  toolLabel?: string
  showHelp?: boolean
  showCredits?: boolean
  showChooseExtent?: boolean
  showReadyToUseLayers?: boolean
  /** The result comes to the map alone, and isn't kept in the portal. */
  returnFeatureCollection?: boolean
  allowToExport?: boolean
  disableRunAnalysis?: boolean
}

export default interface AnalysisConfig extends Record<string, unknown> {
  analysisTools?: ToolEntry[]
}

/** A tool as it is offered: what its entry says counts before what is known of it. */
export type ToolSetting = ToolDefinition & ToolEntry & { toolLabel: string }
