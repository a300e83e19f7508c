import { expect, test } from 'vitest'
import { includedExamples } from './included'
import { openApplication } from './openPage'

test.each(includedExamples)('%s opens without errors', async (name) => {
  const { page, errors } = await openApplication(`?config=${name}`, { bypassCSP: false })
  await page.locator('#map canvas').first().waitFor()
  await page.waitForLoadState('networkidle')
  expect(errors).toEqual([])
})
