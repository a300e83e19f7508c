import { expect, test } from 'vitest'
import type ResponseReader from './ResponseReader'
import readAll from './readAll'

test("records have the field names of the layer's description, and date texts become timestamps", async () => {
  const reader = {
    json: async () => ({
      exceededTransferLimit: false,
      features: [{ attributes: { NAME: 'Oak', PLANTED: '1974-07-27T10:00:00Z' } }],
    }),
  }
  const fields = [
    { name: 'name', type: 'corvaneFieldTypeString' },
    { name: 'planted', type: 'corvaneFieldTypeDate' },
  ]
  const result = await readAll(reader as unknown as ResponseReader, '/trees/0', {}, { fields }, 10)
  const attributes = { name: 'Oak', planted: Date.UTC(1974, 6, 27, 10) }
  expect(result).toEqual({ features: [{ attributes }], isComplete: true })
})
