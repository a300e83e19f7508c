// The theme is its panel and its style sheets; nothing else of it has to run.
export default {}
