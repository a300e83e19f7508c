// The theme is its style sheets, texts and parts; nothing else of it has to run.
export default {}
