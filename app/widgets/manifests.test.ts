import type { Manifest } from 'kesto/AppConfig'
import { expect, it } from 'vitest'

const manifests = import.meta.glob<Manifest>('./**/manifest.json', { eager: true, import: 'default' })
const files = Object.keys(import.meta.glob('./**/*.{json,html,css}'))
const needed = {
  hasConfig: 'config.json',
  hasLocale: 'nls/strings.json',
  hasStyle: 'css/style.css',
  hasUIFile: 'Widget.html',
  hasSettingLocale: 'setting/nls/strings.json',
  hasSettingStyle: 'setting/css/style.css',
  hasSettingUIFile: 'setting/Setting.html',
}

it('has every file that a manifest does not do without', () => {
  const missing = Object.entries(manifests).flatMap(([path, { properties = {} }]) =>
    Object.entries(needed)
      .filter(([flag]) => properties[flag as keyof typeof needed] !== false)
      .filter(([flag]) => properties.hasSettingPage !== false || !flag.startsWith('hasSetting'))
      .map(([, file]) => path.replace('manifest.json', file))
      .filter((file) => !files.includes(file)),
  )
  expect(missing).toEqual([])
})
