import type Control from 'toolkit/Control'
import type CorvaneMap from '../../../map'
import type { PortalItem } from '../../browseItems/ItemPortal'
import type Select from '../form/Select'
import type { BrowseDialog } from './addBrowseAnalysisDialog'

/** A portal's description of itself and the user. */
export interface PortalSelf {
  helperServices?: Record<string, { url?: string } | undefined>
  user?: { username: string }
  /** Missing if the portal doesn't charge. */
  availableCredits?: number
  [member: string]: unknown
}

/** What the shared functions need from a tool's form. */
export default interface ToolControl extends Pick<Control, 'own' | 'emit' | 'destroyed'> {
  map: CorvaneMap
  portalUrl: string
  portalSelf?: PortalSelf | null
  /** Settles when the user has signed in to the portal, or the sign-in has failed. */
  signInPromise: Promise<unknown>
  /** An option or a field by its name. */
  get(name: string): unknown
  _getSelf(portalUrl: string): Promise<PortalSelf>
  _browsedlg?: BrowseDialog
  /** Adds a ready-to-use layer that the user has selected for one of the tool's lists of layers. */
  _handleBrowseItemsSelect?(event: { selection: PortalItem | null; layersSelect: Select | null }): void
}
