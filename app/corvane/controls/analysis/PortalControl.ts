import Control, { type ControlParts } from 'toolkit/Control'
import kernel from '../../kernel'
import readDescription from '../../readDescription'
import type { PortalSelf } from './shared/ToolControl'

/** A control that requires the user to be signed in to a portal. */
export default abstract class PortalControl<Events extends object> extends Control<Events> {
  readonly portalUrl: string
  portalSelf: PortalSelf | null = null
  #signingIn: Promise<PortalSelf> | null = null

  /** Without `portalUrl`, uses our own portal. */
  constructor(parts: ControlParts, node?: HTMLElement | string | null, portalUrl?: string) {
    super(parts, node)
    this.portalUrl = (portalUrl || kernel._orluneUrl).replace(/(\/sharing(\/rest)?)?\/*$/, '')
  }

  /** The portal's description of itself and the user, after signing in. Tries again if the last attempt failed. */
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

  /** Called when the user has signed in. */
  protected handleSignIn(_self: PortalSelf): void {}

  async #signIn(): Promise<PortalSelf> {
    let self = await this._getSelf()
    if (!self.user) {
      await kernel.id.getCredential(`${this.portalUrl}/sharing`)
      self = await this._getSelf()
    }
    this.portalSelf = self
    if (!this.destroyed) this.handleSignIn(self)
    return self
  }
}
