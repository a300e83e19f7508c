import { controlOf } from 'toolkit/Control'
import HelpWindow from '../HelpWindow'

interface HelpLinkOptions {
  /** The tool's class name. */
  helpFileName?: string
  isSingleTenant?: boolean
  analysisGpServer?: string
}

/** One for all links of the page. */
let dialog: HelpWindow | undefined

export const helpDialog = () => dialog

/** Has the links of a part of the page open their help; a tool's own form knows whose help that is. */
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
    // Links may be wired again after a change of the form.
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
