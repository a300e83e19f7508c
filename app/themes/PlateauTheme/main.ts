// The theme consists of style sheets, texts, and parts. It has nothing else to run.
export default {}
