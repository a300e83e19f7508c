// The theme consists of style sheets, texts, panels, and widgets. There is nothing to export.
export default {}
