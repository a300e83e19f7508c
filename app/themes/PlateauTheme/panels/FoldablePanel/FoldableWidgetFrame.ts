import Frame from 'themes/FoldableTheme/panels/FoldablePanel/FoldableWidgetFrame'
import { plateau } from './FoldableSection'

export default class FoldableWidgetFrame extends plateau(Frame) {}
