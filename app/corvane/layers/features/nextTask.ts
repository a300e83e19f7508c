/** Lets the page draw and answer the user before a long work goes on; a timer would take its time in a hidden page. */
export default function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}
