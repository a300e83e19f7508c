import { afterEach, expect, test, vi } from 'vitest'
import { openSetting } from './openWidget.fixture'

const folders = Object.keys(import.meta.glob('./*/setting/Setting.ts')).map((path) => path.split('/')[1]!)

afterEach(() => {
  vi.restoreAllMocks()
  for (const node of document.querySelectorAll('.kesto-overlay')) node.remove()
})

test.each(folders)(
  'the settings page of %s opens without a map, and shows no technical errors',
  async (folder) => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const page = await openSetting(folder)
    await expect.poll(() => page.domNode.querySelector('[aria-busy=true]')).toBeNull()
    expect(page.domNode.textContent).not.toMatch(/undefined|Cannot|null/)
    await page.getConfig()
    expect(log.mock.calls.flat().filter((error) => error instanceof TypeError)).toEqual([])
  },
)
