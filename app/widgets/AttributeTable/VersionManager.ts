import BaseVersionManager from 'kesto/shared/BaseVersionManager'
import type { AttributeTableConfig } from './AttributeTableConfig'

const same = (config: AttributeTableConfig) => config

export default class VersionManager extends BaseVersionManager<AttributeTableConfig> {
  override versions = [
    { version: '1.0', upgrader: same },
    { version: '1.1', upgrader: same },
    { version: '1.2', upgrader: same },
    {
      version: '1.3',
      upgrader: (config: AttributeTableConfig) => change(config, { initiallyExpand: false }),
    },
    { version: '1.4', upgrader: same },
    {
      version: '2.0beta',
      upgrader: (config: AttributeTableConfig) => change(config, { filterByMapExtent: true }),
    },
  ]

  override versionOf(config: AttributeTableConfig): string | null {
    return 'initiallyExpand' in config || 'filterByMapExtent' in config ? '2.0beta' : null
  }
}

function change(config: AttributeTableConfig, values: AttributeTableConfig): AttributeTableConfig {
  return Object.assign(config, values)
}
