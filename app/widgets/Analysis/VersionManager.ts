import BaseVersionManager from 'kesto/shared/BaseVersionManager'
import type AnalysisConfig from './AnalysisConfig'
import type { ToolEntry } from './AnalysisConfig'

const visibilityOptions = ['showHelp', 'showCredits', 'showChooseExtent', 'showReadyToUseLayers'] as const

/** Options that entries could already have before version 1.3. */
const olderOptions = ['toolLabel', 'returnFeatureCollection', 'allowToExport', 'disableRunAnalysis'] as const

export default class VersionManager extends BaseVersionManager<AnalysisConfig> {
  override versions = [
    { version: '1.0' },
    { version: '1.1' },
    { version: '1.2' },
    {
      version: '1.3',
      description: 'Help, credits, extent and ready-to-use layers can be shown or hidden.',
      upgrader: ({ analysisTools = [] }: AnalysisConfig) => ({
        analysisTools: analysisTools.map((entry) => ({
          name: entry.name,
          ...(Object.fromEntries(visibilityOptions.map((key) => [key, true])) as Partial<ToolEntry>),
          ...(Object.fromEntries(
            olderOptions.filter((key) => key in entry).map((key) => [key, entry[key]]),
          ) as Partial<ToolEntry>),
        })),
      }),
    },
  ]

  override versionOf({ analysisTools = [] }: AnalysisConfig): string | null {
    return analysisTools.some((entry) => visibilityOptions.some((key) => key in entry)) ? '1.3' : null
  }
}
