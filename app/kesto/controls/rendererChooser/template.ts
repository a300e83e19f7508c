/**
 * Markup of a form that edits a renderer: settings first, then a section for the default symbol
 * and one for a selected symbol. The backslash in \${kind} keeps the placeholder as literal text
 * to be filled in later. Without it, loading the module would look for a variable called kind and
 * fail. The settings for unique values and for class breaks are both present and visible here, so
 * whoever uses the form has to hide those that don't fit. Only selectedSymSection starts hidden.
 * Empty divs such as minDomain leave room for controls, and both table bodies start without rows.
 * Each data-attach-point must stay unique.
 */
export const template = `
<div>
  <div class="settings">
    <label><span>\${kind}</span><select class="kesto-input" data-attach-point="rendererSelect"></select></label>
    <label data-attach-point="fieldSelectTr"><span>\${field}</span><select class="kesto-input" data-attach-point="fieldComboBox"></select></label>
    <label data-attach-point="colorBlockTr"><span>\${colors}</span><select class="kesto-input" data-attach-point="uniqueColorSelect"></select><i class="stripe"></i></label>
    <label data-attach-point="colorBarTr"><span>\${colors}</span><select class="kesto-input" data-attach-point="classBreaksColorSelect"></select><i class="stripe"></i></label>
    <div class="pair" data-attach-point="domainTr">
      <label><span>\${lowest}</span><div data-attach-point="minDomain"></div></label>
      <label><span>\${highest}</span><div data-attach-point="maxDomain"></div></label>
    </div>
    <div class="pair" data-attach-point="symbolSizeDomainTr">
      <label><span>\${smallestSize}</span><div data-attach-point="minSymbolSize"></div></label>
      <label><span>\${largestSize}</span><div data-attach-point="maxSymbolSize"></div></label>
    </div>
    <div class="pair" data-attach-point="classCountTr">
      <label><span>\${classCount}</span><div data-attach-point="classCount"></div></label>
    </div>
    <div class="default-symbol" data-attach-point="defaultSymRow">
      <button type="button" data-attach-point="btnDefaultSym">
        <span class="symbol-div" data-attach-point="defaultSymPreview"></span>
        <span>\${defaultSymbol}</span>
      </button>
    </div>
    <div data-attach-point="uniqueSetting">
      <div class="lines" data-attach-point="uniqueValueDiv"><table role="table"><tbody data-attach-point="uniqueSysTbody"></tbody></table></div>
      <button type="button" class="kesto-btn kesto-btn-vacation" data-attach-point="btnAddUniqueValue">\${addValue}</button>
    </div>
    <div class="lines" data-attach-point="classBreaksSetting"><table role="table"><tbody data-attach-point="classBreaksTbody"></tbody></table></div>
  </div>
  <div class="symbol" data-attach-point="defaultSymSection"><div data-attach-point="defaultSymbolChooser"></div></div>
  <div class="symbol" hidden data-attach-point="selectedSymSection">
    <div class="pair" data-attach-point="uniqueSelectedSymInfoSet">
      <label><span>\${value}</span><input type="text" class="kesto-input" data-attach-point="uniqueSelectedValue"></label>
      <label><span>\${label}</span><input type="text" class="kesto-input" data-attach-point="uniqueSelectedLabel"></label>
    </div>
    <div class="pair" data-attach-point="classBreaksSelectedInfoSet">
      <label><span>\${from}</span><div data-attach-point="selectedFrom"></div></label>
      <label><span>\${to}</span><div data-attach-point="selectedTo"></div></label>
      <label class="wide"><span>\${label}</span><input type="text" class="kesto-input" data-attach-point="classBreakSelectedLabel"></label>
    </div>
    <div data-attach-point="selectedSymbolChooser"></div>
  </div>
</div>`
