import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openApplication } from './openPage'

const examples = readdirSync('app/configs').filter((name) => name.endsWith('.json'))

test.each(examples)('%s opens without a complaint', async (name) => {
  const { page, errors } = await openApplication(`?config=configs/${name}`, { bypassCSP: false })
  await page.locator('#map canvas').first().waitFor()
  await page.waitForLoadState('networkidle')
  expect(errors).toEqual([])
})
