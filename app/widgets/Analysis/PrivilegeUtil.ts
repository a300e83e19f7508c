import type { Credential } from 'corvane/IdentityManager'
import kernel from 'corvane/kernel'
import type Portal from 'kesto/Portal'
import type { PortalSelf, UserRecord } from 'kesto/Portal'
import portalUrlUtils from 'kesto/portalUrlUtils'
import portalUtils from 'kesto/portalUtils'
import Role from 'kesto/Role'
import PortalAnalysis from './PortalAnalysis'

/** The user who is signed in to a portal, and the analyses that they may run there. */
export default class PrivilegeUtil {
  userRole: Role | null = null
  /** The URL of the user's organization. */
  userPortalUrl: string | null = null
  portalAnalysis: PortalAnalysis | null = null
  portalSelf: PortalSelf | null = null

  constructor(public portalUrl: string | null) {}

  /** Loads the user's privileges, and asks them to sign in first if necessary. False if the portal returns no user. */
  async loadPrivileges(portalUrl?: string): Promise<boolean> {
    if (portalUrl && portalUrl !== this.portalUrl) {
      this.userRole = this.userPortalUrl = this.portalAnalysis = this.portalSelf = null
      this.portalUrl = portalUrl
    }
    if (this.portalSelf) return true
    const portal = portalUtils.getPortal(this.portalUrl ?? '')
    if (!portal) return false
    if (portal.haveSignIn()) return this.#loadUser(portal)
    const { portalHostname } = await portal.loadSelfInfo()
    const hostPortal = portalUtils.getPortal(portalHostname ?? '')
    return hostPortal ? this.#loadUser(hostPortal, await hostPortal.signIn()) : false
  }

  getUser(): UserRecord | null {
    return this.portalSelf?.user ?? null
  }

  isAdmin(): boolean | null {
    return this.userRole?.isAdmin() ?? null
  }

  getUserPortal(): string | null {
    return this.portalSelf && this.userPortalUrl
  }

  isPortal(): boolean {
    return this.portalSelf?.isPortal === true
  }

  canPerformAnalysis(): boolean {
    return this.portalAnalysis!.canPerformAnalysis()
  }

  hasPrivileges(capabilities?: unknown): boolean {
    return this.portalAnalysis!.hasPrivileges(capabilities)
  }

  async #loadUser(portal: Portal, credential?: Credential): Promise<boolean> {
    const self = await portal.loadSelfInfo()
    const { user, urlKey, customBaseUrl } = self
    this.userPortalUrl = urlKey ? `${urlKey}.${customBaseUrl}` : this.portalUrl
    if (!user) return false
    const { role = '', roleId, privileges } = user
    const userRole = new Role({ id: roleId || role, role })
    if (privileges) userRole.setPrivileges(privileges)
    if (credential) registerToken(this.userPortalUrl!, credential)
    Object.assign(this, { userRole, portalSelf: self, portalAnalysis: new PortalAnalysis(userRole, self) })
    return true
  }
}

/** Registers the portal's token for the URL of the user's organization, too. */
function registerToken(portalUrl: string, credential: Credential): void {
  const server = `${portalUrlUtils.getStandardPortalUrl(portalUrl)}/sharing/rest`
  kernel.id.registerToken({ ...credential.toJson(), server, resources: [server] })
}
