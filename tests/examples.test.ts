import { expect, test } from 'vitest'
import { houseExamples } from './houseExamples'
import { openApplication } from './openPage'

test.each(houseExamples)('%s opens without a complaint', async (name) => {
  const { page, errors } = await openApplication(`?config=${name}`, { bypassCSP: false })
  await page.locator('#map canvas').first().waitFor()
  await page.waitForLoadState('networkidle')
  expect(errors).toEqual([])
})
