import type { PortalSelf } from 'kesto/Portal'
import type Role from 'kesto/Role'

/** The portal services and the user privilege that each kind of analysis needs. */
const requirements: Record<string, { services: string[]; isPermitted: (role: Role) => boolean }> = {
  networkanalysis: {
    services: ['asyncClosestFacility', 'asyncServiceArea', 'asyncVRP'],
    isPermitted: (role) => role.canUseNetworkAnalysis(),
  },
  locafill: { services: ['locafill'], isPermitted: (role) => role.canUseLocafill() },
  elevation: { services: ['elevation'], isPermitted: (role) => role.canUseElevation() },
  drivetimearea: {
    services: ['routingUtilities', 'asyncServiceArea'],
    isPermitted: (role) => role.canUseNetworkAnalysis(),
  },
  planroutes: {
    services: ['routingUtilities', 'asyncVRP'],
    isPermitted: (role) => role.canUseNetworkAnalysis(),
  },
  od: { services: ['routingUtilities', 'asyncRoute'], isPermitted: (role) => role.canUseNetworkAnalysis() },
}

/** Checks which analyses a user may run. */
export default class PortalAnalysis {
  constructor(
    readonly userRole: Role | null,
    readonly portalSelf: PortalSelf,
  ) {}

  canPerformAnalysis(): boolean {
    const { userRole: role, portalSelf } = this
    const isAllowed =
      !!role &&
      (role.isAdmin() ||
        role.isPublisher() ||
        (role.isCustom() &&
          role.canCreateItem() &&
          role.canPublishFeatures() &&
          role.canUseSpatialAnalysis()))
    return isAllowed && (portalSelf.isPortal !== true || !!portalSelf.helperServices?.['analysis']?.url)
  }

  /** Whether the user has all of these privileges. Without a list, none are needed. */
  hasPrivileges(capabilities?: unknown): boolean {
    return !Array.isArray(capabilities) || capabilities.every((name) => this.#canPerform(name))
  }

  _canPerformNetworkAnalysis = () => this.#canPerform('networkanalysis')
  _canPerformLocafill = () => this.#canPerform('locafill')
  _canPerformElevationAnalysis = () => this.#canPerform('elevation')
  _canPerformDriveAnalysis = () => this.#canPerform('drivetimearea')
  _canPerformPlanRoutesAnalysis = () => this.#canPerform('planroutes')
  _canPerformODAnalysis = () => this.#canPerform('od')

  #canPerform(capability: string): boolean {
    const requirement = Object.hasOwn(requirements, capability) ? requirements[capability] : undefined
    const { helperServices } = this.portalSelf
    return (
      !!requirement &&
      this.canPerformAnalysis() &&
      requirement.services.every((name) => helperServices?.[name] != null) &&
      requirement.isPermitted(this.userRole!)
    )
  }
}
