import { expect, it } from 'vitest'
import Graphic from '../../graphic'
import Field from '../../layers/Field'
import PendingSaves from './PendingSaves'

const fields = ['A', 'B'].map((name) => new Field({ name, type: 'corvaneFieldTypeString' }))

it('knows which of several quick changes the service rejected', () => {
  const feature = new Graphic({ attributes: { A: 'old', B: 'old' } })
  const isFeature = (candidate: Graphic) => candidate === feature
  const saves = new PendingSaves()
  const change = (index: number, value: string) => {
    const field = fields[index]!
    saves.add({ field, graphic: new Graphic({ attributes: { ...feature.attributes } }), feature, value })
    feature.attributes[field.name] = value
  }
  const getRejected = (isSaved: boolean) => saves.handleResponse(isFeature, isSaved).map(({ value }) => value)

  // A response to a change of the shape says nothing about a value that wasn't sent yet.
  change(0, 'new')
  expect(getRejected(true)).toEqual([])
  saves.markSent(isFeature)
  change(1, 'new')
  saves.markSent(isFeature)
  expect(getRejected(false)).toEqual(['new'])
  expect(feature.attributes).toEqual({ A: 'old', B: 'new' })
  expect(getRejected(true)).toEqual([])
  expect(saves.last).toBeNull()

  // The newer value of the same field may still be saved.
  for (const value of ['first', 'second']) {
    change(0, value)
    saves.markSent(isFeature)
  }
  expect([getRejected(false), getRejected(false)]).toEqual([[], ['second']])
})
