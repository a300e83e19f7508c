import ToolBase from './ToolBase'

/** A tool that does something once at each click. */
export default class ButtonToolBase extends ToolBase {}
