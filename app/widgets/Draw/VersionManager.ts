import BaseVersionManager from 'kesto/shared/BaseVersionManager'
import type { DrawConfig } from './units'

export default class VersionManager extends BaseVersionManager<DrawConfig> {
  override versions = [
    { version: '1.0' },
    { version: '1.1' },
    { version: '1.2' },
    {
      version: '1.3',
      upgrader: (config: DrawConfig) => Object.assign(config, { isOperationalLayer: false }),
    },
    { version: '1.4' },
  ]

  override versionOf(config: DrawConfig): string | null {
    return 'isOperationalLayer' in config ? '1.4' : null
  }
}
