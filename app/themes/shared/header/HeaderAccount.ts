import { type Credential, SignInCanceled } from 'corvane/IdentityManager'
import Message from 'kesto/controls/Message'
import onlinePortal from 'kesto/onlinePortal'
import portalUrlUtils from 'kesto/portalUrlUtils'
import tokenUtils from 'kesto/tokenUtils'
import HeaderLinks from './HeaderLinks'
import type { HeaderLabels } from './HeaderTexts'

/** Signing in and out, in the bar and in the panel of links. */
export default abstract class HeaderAccount extends HeaderLinks {
  signInSectionNode = this.attached('signInSectionNode')
  signinLinkNode = this.attached('signinLinkNode')
  userNameLinkNode = this.attached<HTMLAnchorElement>('userNameLinkNode')
  signoutLinkNode = this.attached('signoutLinkNode')
  popupSigninNode?: HTMLElement
  popupUserNameNode?: HTMLElement
  popupSignoutNode?: HTMLElement
  private userId = ''

  override postCreate(): void {
    super.postCreate()
    this.signInSectionNode.hidden = !this.appConfig.portalUrl
    this.listen(this.domNode, 'pointerenter', () => this.describeSignIn())
    this.listen(this.signinLinkNode, 'click', () => void this.signIn())
    this.listen(this.signoutLinkNode, 'click', () => this.signOut())
    const credential = tokenUtils.getPortalCredential(this.appConfig.portalUrl ?? '')
    if (credential) this.showAccount(credential.userId ?? '')
  }

  private describeSignIn(): void {
    const server = portalUrlUtils.getServerByUrl(this.appConfig.portalUrl ?? '')
    const name = portalUrlUtils.isOrlunecom(server) ? onlinePortal.name : server
    this.signinLinkNode.title = name && `${this.nls.signInTo} ${name}`
  }

  protected async signIn(): Promise<void> {
    const { portalUrl = '', appId } = this.appConfig
    try {
      await tokenUtils.signInPortal(portalUrl, appId)
    } catch (error) {
      if (error instanceof SignInCanceled) return
      console.error(error)
      new Message({ text: (error as Error).message })
    }
  }

  protected signOut(): void {
    if (this.appConfig.mode) new Message({ text: this.nls.cantSignOutTip })
    else tokenUtils.signOutAll()
  }

  override onSignIn(credential: Credential): void {
    super.onSignIn(credential)
    const hadFocus = this.signinLinkNode === document.activeElement
    this.showAccount(credential.userId ?? '')
    this.resize()
    // If the name doesn't fit in the bar, it is in the panel of links, which the logo opens.
    if (hadFocus)
      (this.userNameLinkNode.checkVisibility() ? this.userNameLinkNode : this.logoButtonNode).focus()
  }

  override onSignOut(): void {
    super.onSignOut()
    this._onSignOut(this.nls.signin)
  }

  _onSignOut(signInText: string): void {
    this.signinLinkNode.textContent = signInText
    this.showAccount('')
    this.resize()
  }

  /** Updates both the bar and the panel of links. Without a user, `userId` is empty. */
  private showAccount(userId: string): void {
    this.userId = userId
    this.signinLinkNode.hidden = !!userId
    this.userNameLinkNode.hidden = this.signoutLinkNode.hidden = !userId
    this.showUserName(this.userNameLinkNode)
    if (!this.popupSigninNode || !this.popupUserNameNode || !this.popupSignoutNode) return
    this.popupSigninNode.hidden = !!userId
    this.popupUserNameNode.hidden = this.popupSignoutNode.hidden = !userId
    this.popupSigninNode.querySelector('a')!.textContent = this.signinLinkNode.textContent
    this.showUserName(this.popupUserNameNode.querySelector('a')!)
  }

  private showUserName(anchor: HTMLAnchorElement): void {
    anchor.textContent = anchor.title = this.userId
    const portal = portalUrlUtils.getStandardPortalUrl(this.appConfig.portalUrl ?? '')
    if (this.userId) anchor.href = `${portal}/home/user.html`
    else anchor.removeAttribute('href')
  }

  override _createPopupLinkNode(): HTMLDialogElement {
    const panel = super._createPopupLinkNode()
    if (!this.appConfig.portalUrl) return panel
    this.popupUserNameNode = this._createLinkNode(panel, { label: '', url: '#' }, true)
    this.popupSigninNode = this.createAction(panel, 'signin', () => void this.signIn())
    this.popupSignoutNode = this.createAction(panel, 'signout', () => this.signOut())
    this.showAccount(this.userId)
    return panel
  }

  /** Adds an entry to the panel of links that does something here instead of opening a page. */
  protected createAction(panel: HTMLElement, key: keyof HeaderLabels, action: () => void): HTMLElement {
    const entry = this._createLinkNode(panel, { label: this.nls[key], url: '#' }, true)
    const anchor = entry.querySelector('a')!
    anchor.removeAttribute('target')
    anchor.setAttribute('role', 'button')
    anchor.addEventListener('click', (event) => {
      event.preventDefault()
      this._hidePopupLink()
      action()
    })
    return entry
  }
}
