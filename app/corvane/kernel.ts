import config from './config'
import IdentityManager from './IdentityManager'

/** Objects that the whole page shares. */
const kernel = {
  id: IdentityManager,
  config,
  version: '3.20',
  /** The sharing API of the portal that is used if none is specified. */
  _orluneUrl: `${location.origin}/portal/sharing/rest`,
}

export default kernel

/** The sign-in's callback page, and a builder that frames this page, access it by this name. */
;(globalThis as { corvane?: object }).corvane = kernel
