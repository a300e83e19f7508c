import BaseVersionManager from 'kesto/shared/BaseVersionManager'
import type { AttributeTableConfig } from './AttributeTableConfig'

const unchanged = (config: AttributeTableConfig) => config

export default class VersionManager extends BaseVersionManager<AttributeTableConfig> {
  override versions = [
    { version: '1.0', upgrader: unchanged },
    { version: '1.1', upgrader: unchanged },
    { version: '1.2', upgrader: unchanged },
    {
      version: '1.3',
      upgrader: (config: AttributeTableConfig) => setOptions(config, { initiallyExpand: false }),
    },
    { version: '1.4', upgrader: unchanged },
    {
      version: '2.0beta',
      upgrader: (config: AttributeTableConfig) => setOptions(config, { filterByMapExtent: true }),
    },
  ]

  override versionOf(config: AttributeTableConfig): string | null {
    return 'initiallyExpand' in config || 'filterByMapExtent' in config ? '2.0beta' : null
  }
}

function setOptions(config: AttributeTableConfig, values: AttributeTableConfig): AttributeTableConfig {
  return Object.assign(config, values)
}
