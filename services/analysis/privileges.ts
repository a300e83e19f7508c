/** The privileges that every analysis requires. */
export const basicPrivileges = [
  'portal:user:createItem',
  'portal:publisher:publishFeatures',
  'premium:user:spatialanalysis',
]
export const networkPrivilege = 'premium:user:networkanalysis'
