/** A strip of icons; or tabs with their contents, and a list of elements without a tab that slides over them. */
export default `
<aside>
  <div class="min-state" role="toolbar" aria-label="\${label}" data-attach-point="minStateNode"></div>
  <div class="max-state" data-attach-point="maxStateNode">
    <div class="title-list" role="toolbar" aria-label="\${label}" data-attach-point="titleListNode"></div>
    <div class="content-list" data-attach-point="contentListNode"></div>
  </div>
  <button type="button" class="do-resize" data-attach-point="doResizeNode"><span></span></button>
  <div class="other-group-pane" role="group" aria-label="\${nls.otherPanels}" hidden data-attach-point="otherGroupNode"></div>
</aside>
`
