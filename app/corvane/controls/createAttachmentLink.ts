import { safeUrl } from 'toolkit/links'
import make from 'toolkit/make'
import IdentityManager from '../IdentityManager'
import openWithToken from '../io/openWithToken'
import type { AttachmentInfo } from '../layers/features/attachments'

/**
 * A link to an attachment. It sends the page's URL, because a token is only valid for one page. The link may be shown
 * for hours, so it gets a valid token when it is clicked.
 */
export default function createAttachmentLink(
  { url }: Pick<AttachmentInfo, 'url'>,
  className = '',
): HTMLElement {
  const link = make('a', className, { href: safeUrl(url) ?? '', target: '_blank', rel: 'noopener' })
  const { token } = IdentityManager.findCredential(url) ?? {}
  const target = new URL(link.href, document.baseURI)
  if (!token || target.searchParams.get('token') !== token) return link
  target.searchParams.delete('token')
  link.addEventListener('click', (event) => {
    // Ignore the click that the code below triggers.
    if (!event.isTrusted) return
    let isReady = false
    openWithToken(target.href, (urlWithToken) => {
      isReady = true
      link.href = urlWithToken
      if (event.defaultPrevented) link.click()
    })
    if (!isReady) event.preventDefault()
  })
  return link
}
