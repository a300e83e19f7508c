// The theme consists of a panel and style sheets. There is nothing to export.
export default {}
