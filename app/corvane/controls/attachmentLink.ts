import { safeUrl } from 'toolkit/links'
import make from 'toolkit/make'
import IdentityManager from '../IdentityManager'
import openWithToken from '../io/openWithToken'
import type { AttachmentInfo } from '../layers/features/attachments'

/**
 * A link to a stored file. Its server hears which page it was on: a token is good for that page alone. As the link may
 * stand there for hours, it gets a token that holds when it is opened.
 */
export default function attachmentLink({ url }: Pick<AttachmentInfo, 'url'>, className = ''): HTMLElement {
  const link = make('a', className, { href: safeUrl(url) ?? '', target: '_blank', rel: 'noopener' })
  const { token } = IdentityManager.findCredential(url) ?? {}
  const address = new URL(link.href, document.baseURI)
  if (!token || address.searchParams.get('token') !== token) return link
  address.searchParams.delete('token')
  link.addEventListener('click', (event) => {
    // The second time it is our own.
    if (!event.isTrusted) return
    let isReady = false
    openWithToken(address.href, (own) => {
      isReady = true
      link.href = own
      if (event.defaultPrevented) link.click()
    })
    if (!isReady) event.preventDefault()
  })
  return link
}
