import type { ToolDefinition } from './toolSettings'

/** A tool that the widget offers, with its settings. */
export interface ToolEntry {
  name: string
  toolLabel?: string
  showHelp?: boolean
  showCredits?: boolean
  showChooseExtent?: boolean
  showReadyToUseLayers?: boolean
  /** Adds the result to the map without saving it in the portal. */
  returnFeatureCollection?: boolean
  allowToExport?: boolean
  disableRunAnalysis?: boolean
}

export default interface AnalysisConfig extends Record<string, unknown> {
  analysisTools?: ToolEntry[]
}

/** A tool's definition combined with its configured entry, which takes precedence. */
export type ToolSetting = ToolDefinition & ToolEntry & { toolLabel: string }
