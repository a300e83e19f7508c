import jsapi from './jsapi'

/** The names of the tools in a rich-text editor. */
const { common } = jsapi
const richTextTools = { ...common.richText, ok: common.ok }
export default richTextTools
