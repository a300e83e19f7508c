import { controlOf } from 'toolkit/Control'
import HelpWindow from '../HelpWindow'

interface HelpLinkOptions {
  /** The tool's class name. */
  helpFileName?: string
  isSingleTenant?: boolean
  analysisGpServer?: string
}

/** The same window for all links on the page. */
let dialog: HelpWindow | undefined

export const getHelpDialog = () => dialog

/**
 * Makes the help links in an element open their topics. If `root` is a tool's form, the tool specifies the help page.
 */
export default function initHelpLinks(
  root?: HTMLElement | null,
  isShown = true,
  options: HelpLinkOptions = {},
): void {
  dialog ??= new HelpWindow()
  if (!root) return
  const control = controlOf(root) as HelpLinkOptions | undefined
  const { helpFileName, isSingleTenant = false } = control?.helpFileName ? control : options
  for (const link of root.querySelectorAll<HTMLElement>('[corvaneHelpTopic]')) {
    link.style.display = isShown ? '' : 'none'
    // Not `addEventListener`, because this may be called again after the form has changed.
    link.onclick = (event) => {
      event.preventDefault()
      event.stopPropagation()
      dialog!.show(event, {
        helpId: link.getAttribute('corvaneHelpTopic')!,
        helpFileName,
        analysisGpServer: options.analysisGpServer,
        helpParentNode: root,
        isPortal: isSingleTenant,
      })
    }
  }
}
