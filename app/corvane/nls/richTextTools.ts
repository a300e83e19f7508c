import jsapi from './jsapi'

/** What the tools of a rich-text editor are called. */
const { common } = jsapi
const richTextTools = { ...common.richText, ok: common.ok }
export default richTextTools
