import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { afterEach, expect, inject, test } from 'vitest'
import { openApplication } from './openPage'

const application = inject('application')
const folder = `${application}/widgets/Outside`

afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('a widget folder copied into the built application runs there, on the same classes', async () => {
  const properties = { hasLocale: false, hasUIFile: false, hasConfig: false, hasSettingPage: false }
  const files = {
    'manifest.json': JSON.stringify({
      name: 'Outside',
      '2D': true,
      version: '1.0',
      label: 'Outside',
      properties,
    }),
    'css/style.css': '.outside { color: rgb(1, 2, 3) }',
    'names.js': `export const greeting = 'Hello from outside'`,
    'Widget.js': `
      import BaseWidget from 'kesto/BaseWidget'
      import CorvaneMap from 'corvane/map'
      import Editing from 'corvane/controls/editing/tools/Editing'
      import Editor from 'corvane/controls/editing/Editor'
      import LayerSwipe from 'corvane/controls/LayerSwipe'
      import BaseVersionManager from 'kesto/shared/BaseVersionManager'
      import loadInOrder from 'kesto/loaderplugins/order-loader'
      import FoldableSection from 'themes/FoldableTheme/panels/FoldablePanel/FoldableSection'
      import { greeting } from './names.js'

      export default class Widget extends BaseWidget {
        static baseClass = 'outside'
        startup() {
          super.startup()
          void loadInOrder('corvane/map,kesto/BaseWidgetPanel')
          if (!Editing || !Editor || !LayerSwipe || !FoldableSection || !new BaseVersionManager().versions) throw new Error('A module is missing.')
          this.domNode.textContent = greeting + ', ' + (this.map instanceof CorvaneMap)
        }
      }`,
  }
  mkdirSync(`${folder}/css`, { recursive: true })
  for (const [name, text] of Object.entries(files)) writeFileSync(`${folder}/${name}`, text)
  cpSync(`${application}/widgets/samplewidgets/Simple/images`, `${folder}/images`, { recursive: true })
  const config = JSON.parse(readFileSync(`${application}/config.json`, 'utf8'))
  config.widgetOnScreen.widgets = [
    { id: 'outside', uri: 'widgets/Outside/Widget', position: { left: 9, top: 9 } },
  ]

  const { page, errors } = await openApplication('', { config })
  await page.getByRole('button', { name: 'Outside' }).click()
  const widget = page.locator('.outside')
  await expect.poll(() => widget.textContent()).toBe('Hello from outside, true')
  expect(await widget.evaluate((element) => getComputedStyle(element).color)).toBe('rgb(1, 2, 3)')
  // A published module brings its style sheet along.
  const sheets = () => page.evaluate(() => [...document.styleSheets].map(({ href }) => href).join())
  await expect.poll(sheets).toContain('LayerSwipe')
  expect(errors).toEqual([])
})
