/** What everybody needs who lets the portal work for them. */
export const basicPrivileges = [
  'portal:user:createItem',
  'portal:publisher:publishFeatures',
  'premium:user:spatialanalysis',
]
export const network = 'premium:user:networkanalysis'
