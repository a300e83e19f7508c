/*
 * Applies `plateau` to the shared foldable frame and adds nothing else.
 */
import Frame from 'themes/shared/panels/foldable/FoldableWidgetFrame'
import { plateau } from './FoldableSection'

export default class FoldableWidgetFrame extends plateau(Frame) {}
