import Control, { type ControlParts } from 'toolkit/Control'
import kernel from '../../kernel'
import readDescription from '../../readDescription'
import type { PortalSelf } from './shared/ToolControl'

/** A control that works for whoever is signed in at a portal. */
export default abstract class PortalControl<Events extends object> extends Control<Events> {
  readonly portalUrl: string
  portalSelf: PortalSelf | null = null
  #signingIn: Promise<PortalSelf> | null = null

  /** Our own portal, if no other is named. */
  constructor(parts: ControlParts, node?: HTMLElement | string | null, portalUrl?: string) {
    super(parts, node)
    this.portalUrl = (portalUrl || kernel._orluneUrl).replace(/(\/sharing(\/rest)?)?\/*$/, '')
  }

  /** What the portal tells of itself and the user, once there is one. Who declined to sign in is asked again. */
  get signInPromise(): Promise<PortalSelf> {
    this.#signingIn ??= this.#signIn().catch((error) => {
      this.#signingIn = null
      throw error
    })
    return this.#signingIn
  }

  _getSelf(portalUrl = this.portalUrl): Promise<PortalSelf> {
    return readDescription<PortalSelf>(`${portalUrl}/sharing/rest/portals/self`)
  }

  /** Runs when it is known who works here. */
  protected welcome(_self: PortalSelf): void {}

  async #signIn(): Promise<PortalSelf> {
    let self = await this._getSelf()
    if (!self.user) {
      await kernel.id.getCredential(`${this.portalUrl}/sharing`)
      self = await this._getSelf()
    }
    this.portalSelf = self
    if (!this.destroyed) this.welcome(self)
    return self
  }
}
