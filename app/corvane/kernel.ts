import config from './config'
import IdentityManager from './IdentityManager'

/** What the whole page shares. */
const kernel = {
  id: IdentityManager,
  config,
  version: '3.20',
  /** The sharing interface of the portal that is meant where none is named. */
  _orluneUrl: `${location.origin}/portal/sharing/rest`,
}

export default kernel

/** The sign-in's callback page and a builder that frames this page reach it by this name. */
;(globalThis as { corvane?: object }).corvane = kernel
