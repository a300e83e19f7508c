import FeatureLayer from '../../../layers/FeatureLayer'
import type { MenuToolOptions } from './Edit'

const withIcon = (name: string) => ({
  _enabledIcon: `toolbarIcon ${name}`,
  _disabledIcon: `toolbarIcon ${name}`,
})

/** The tools that change what is selected. */
export default {
  select: {
    id: 'btnNewSelection',
    ...withIcon('newSelectionIcon'),
    _drawType: 'extent',
    _selectMethod: FeatureLayer.SELECTION_NEW,
    _label: 'NLS_selectionNewLbl',
  },
  selectadd: {
    id: 'btnAddToSelection',
    ...withIcon('addToSelectionIcon'),
    _drawType: 'extent',
    _selectMethod: FeatureLayer.SELECTION_ADD,
    _label: 'NLS_selectionAddLbl',
  },
  selectremove: {
    id: 'btnSubtractFromSelection',
    ...withIcon('removeFromSelectionIcon'),
    _drawType: 'extent',
    _selectMethod: FeatureLayer.SELECTION_SUBTRACT,
    _label: 'NLS_selectionRemoveLbl',
  },
  selectClear: {
    id: 'btnClearSelection',
    ...withIcon('clearSelectionIcon'),
    _label: 'NLS_selectionClearLbl',
    _enabled: false,
  },
} satisfies Record<string, Omit<MenuToolOptions, 'settings'>>
