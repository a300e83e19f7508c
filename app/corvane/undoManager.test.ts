import { expect, it, vi } from 'vitest'
import OperationBase from './OperationBase'
import UndoManager from './undoManager'

class Step extends OperationBase {
  constructor(
    private log: string[],
    name: string,
  ) {
    super({ label: name })
  }

  override performUndo(): void {
    this.log.push(`-${this.label}`)
  }

  override performRedo(): void {
    this.log.push(`+${this.label}`)
  }
}

function createManager(maxOperations?: number, count = 0) {
  const manager = new UndoManager(maxOperations == null ? {} : { maxOperations })
  const log: string[] = []
  const add = (name: string) => manager.add(new Step(log, name))
  for (let i = 1; i <= count; i++) add(String(i))
  const state = () => [manager.position, manager.length, manager.canUndo, manager.canRedo]
  const labels = () => manager._historyStack.map(({ label }) => label).join('')
  return { manager, log, add, state, labels }
}

it('undoes and redoes in order, and a new operation discards those undone before', () => {
  const { manager, log, add, state, labels } = createManager()
  expect(state()).toEqual([0, 0, false, false])
  expect([manager.undo(), manager.redo()]).toEqual([null, null])
  for (const name of ['a', 'b', 'c']) add(name)
  manager.undo()
  manager.undo()
  expect(state()).toEqual([1, 3, true, true])
  expect([manager.peekUndo()?.label, manager.peekRedo()?.label]).toEqual(['a', 'b'])
  manager.redo()
  manager.undo()
  expect(log).toEqual(['-c', '-b', '+b', '-b'])
  add('d')
  expect([...state(), labels()]).toEqual([2, 2, true, false, 'ad'])
})

it.each([
  ['drops the oldest operation', undefined, 0, '234567890', 10],
  ['drops the oldest and the undone operations', undefined, 3, '234567', 7],
  ['treats 0 like the default', 0, 0, '234567890', 10],
  ['keeps all operations if the limit is negative', -1, 0, '1234567890', 11],
])('at its limit, it %s', (_, maxOperations, undoCount, remaining, position) => {
  const { manager, add, state, labels } = createManager(maxOperations, 10)
  for (let i = 0; i < undoCount; i++) manager.undo()
  add('x')
  expect(labels().replace('10', '0')).toBe(`${remaining.replace('10', '0')}x`)
  expect(state()).toEqual([position, position, true, false])
})

it('removes single operations, and reports every change after it has happened', () => {
  const { manager, add, state } = createManager(undefined, 3)
  const events: string[] = []
  for (const type of ['add', 'undo', 'redo', 'change'] as const)
    manager.on(type, () => events.push(`${type} ${manager.canRedo}`))
  manager.undo()
  manager.remove(0)
  expect(state()).toEqual([1, 2, true, true])
  manager.remove(1)
  expect(state()).toEqual([1, 1, true, false])
  manager.clearUndo()
  expect(events).toEqual(['undo false', 'change true', 'change true', 'change false', 'change false'])
  events.length = 0
  manager.remove(0)
  expect(events).toEqual([])
  add('a')
  expect(events).toEqual(['change false', 'add false', 'change false'])
})

it('logs which methods an operation has not implemented', () => {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  const manager = new UndoManager()
  manager.add(new OperationBase())
  manager.undo()
  manager.redo()
  expect(log.mock.calls.flat()).toEqual([
    'performUndo has not been implemented',
    'performRedo has not been implemented',
  ])
  log.mockRestore()
})
