import BaseVersionManager from 'kesto/shared/BaseVersionManager'
import type AnalysisConfig from './AnalysisConfig'
import type { ToolEntry } from './AnalysisConfig'

/** What an entry may have said before. */
const lasting = ['toolLabel', 'returnFeatureCollection', 'allowToExport', 'disableRunAnalysis'] as const

export default class VersionManager extends BaseVersionManager<AnalysisConfig> {
  override versions = [
    { version: '1.0' },
    { version: '1.1' },
    { version: '1.2' },
    {
      version: '1.3',
      description: 'Help, credits, extent and ready-to-use layers can be shown or hidden.',
      upgrader: ({ analysisTools }: AnalysisConfig) => ({
        analysisTools: analysisTools!.map((entry) => ({
          name: entry.name,
          ...{ showHelp: true, showCredits: true, showChooseExtent: true, showReadyToUseLayers: true },
          ...(Object.fromEntries(
            lasting.filter((key) => key in entry).map((key) => [key, entry[key]]),
          ) as Partial<ToolEntry>),
        })),
      }),
    },
  ]
}
