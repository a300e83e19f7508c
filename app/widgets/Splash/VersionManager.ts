import BaseVersionManager from 'kesto/shared/BaseVersionManager'
import type { Config } from './confirmation'

export default class VersionManager extends BaseVersionManager<Config> {
  override versions = [
    { version: '1.0' },
    { version: '1.1' },
    { version: '1.2' },
    { version: '1.3', upgrader: addSettings({ showOption: true }) },
    { version: '1.4', upgrader: addSettings({ backgroundColor: '#485566', confirmEverytime: false }) },
  ]

  override versionOf({ splash = {} }: Config): string | null {
    const addedOptions = ['showOption', 'backgroundColor', 'confirmEverytime']
    return addedOptions.some((name) => name in splash) ? '1.4' : null
  }
}

function addSettings(settings: Config['splash']): (config: Config) => Config {
  return (config) => {
    if (config.splash) Object.assign(config.splash, settings)
    return config
  }
}
