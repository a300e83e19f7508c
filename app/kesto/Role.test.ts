import { expect, test } from 'vitest'
import Role from './Role'

test("a role knows its user's privileges, and ignores unknown ones", () => {
  const role = new Role({ id: 'a1b2', role: 'org_user' })
  expect(role._buildPrivilegesArray()).toEqual([])
  role.setPrivileges([
    'marketplace:admin:manage',
    'marketplace:admin:purchase',
    'portal:user:createItem',
    'portal:user:unheardOf',
    'constructor:user:x',
  ])
  expect(role._buildPrivilegesArray()).toEqual([
    'portal:user:createItem',
    'marketplace:admin:purchase',
    'marketplace:admin:manage',
  ])
  expect([role.canCreateItem(), role.canUseElevation()]).toEqual([true, false])
  role._applyToAll(true)
  expect(role._buildPrivilegesArray()).toHaveLength(41)
  expect(role._buildPrivilegesArray()).not.toContain('features:user:fullEdit')
})

test.each([
  ['org_admin', [true, false, false]],
  ['org_publisher', [false, true, false]],
  ['org_user', [false, false, false]],
  ['a1b2', [false, false, true]],
])('whether the role %s is an administrator, a publisher, or a custom role: %s', (id, expected) => {
  const role = new Role({ id, role: id })
  expect([role.isAdmin(), role.isPublisher(), role.isCustom()]).toEqual(expected)
})
