import type Control from 'toolkit/Control'
import type CorvaneMap from '../../../map'
import type { PortalItem } from '../../browseItems/ItemPortal'
import type Select from '../form/Select'
import type { BrowseDialog } from './addBrowseAnalysisDialog'

/** What a portal tells of itself and of the user. */
export interface PortalSelf {
  helperServices?: Record<string, { url?: string } | undefined>
  user?: { username: string }
  /** Portals that charge nothing don't tell. */
  availableCredits?: number
  [member: string]: unknown
}

/** What the shared helpers ask of a tool's form. */
export default interface ToolControl extends Pick<Control, 'own' | 'emit' | 'destroyed'> {
  map: CorvaneMap
  portalUrl: string
  portalSelf?: PortalSelf | null
  /** Settles once the user is signed in at the portal, or isn't going to be. */
  signInPromise: Promise<unknown>
  /** An option or a field by its name. */
  get(name: string): unknown
  _getSelf(portalUrl: string): Promise<PortalSelf>
  _browsedlg?: BrowseDialog
  /** Takes a ready-to-use layer that was chosen for one of the tool's choices of layers. */
  _handleBrowseItemsSelect?(event: { selection: PortalItem | null; layersSelect: Select | null }): void
}
