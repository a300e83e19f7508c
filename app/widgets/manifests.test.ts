import type { Manifest } from 'kesto/AppConfig'
import shared from 'kesto/shared/utils'
import { expect, it } from 'vitest'

const widgetManifests = import.meta.glob<Manifest>('./**/manifest.json', { eager: true, import: 'default' })
const themeManifests = import.meta.glob<Manifest>('../themes/*/widgets/*/manifest.json', {
  eager: true,
  import: 'default',
})
const manifests = Object.entries({ ...widgetManifests, ...themeManifests })
const files = Object.keys(
  import.meta.glob(['./**/*.{json,html,css,ts}', '../themes/*/widgets/**/*.{json,html,css,ts}']),
)
const requiredFiles = {
  hasConfig: 'config.json',
  hasLocale: 'nls/strings.json',
  hasStyle: 'css/style.css',
  hasUIFile: 'Widget.html',
  hasSettingPage: 'setting/Setting.ts',
  hasSettingLocale: 'setting/nls/strings.json',
  hasSettingStyle: 'setting/css/style.css',
  hasSettingUIFile: 'setting/Setting.html',
}

it('every file that a manifest requires exists', () => {
  const missing = manifests.flatMap(([path, { properties = {} }]) =>
    Object.entries(requiredFiles)
      .filter(([flag]) => properties[flag as keyof typeof requiredFiles] !== false)
      .filter(([flag]) => properties.hasSettingPage !== false || !flag.startsWith('hasSetting'))
      .map(([, file]) => path.replace('manifest.json', file))
      .filter((file) => !files.includes(file)),
  )
  expect(missing).toEqual([])
})

it('manifests have only known properties, and declare a version manager if there is one', () => {
  const members = ['name', 'version', 'label', '2D', '3D', 'properties']
  for (const [path, manifest] of manifests) {
    const { properties = {} } = manifest
    expect(members, path).toEqual(expect.arrayContaining(Object.keys(manifest)))
    expect(shared.widgetProperties, path).toEqual(expect.arrayContaining(Object.keys(properties)))
    const hasManager = files.includes(path.replace('manifest.json', 'VersionManager.ts'))
    expect(!!properties.hasVersionManager, path).toBe(hasManager)
  }
})

it('a widget and its settings page have the same defaults', () => {
  const sources = import.meta.glob<string>(['./**/Widget.ts', './**/setting/Setting.ts'], {
    eager: true,
    query: '?raw',
    import: 'default',
  })
  const defaultsIn = (path: string) => /^ {2}static override defaults = .+/m.exec(sources[path]!)?.[0]
  for (const path of Object.keys(sources).filter((name) => name.endsWith('/setting/Setting.ts')))
    expect(defaultsIn(path), path).toBe(defaultsIn(path.replace('setting/Setting', 'Widget')))
})
