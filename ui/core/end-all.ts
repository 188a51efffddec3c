/** One function that ends all the given subscriptions. */
export function endAll(...ends: (() => void)[]): () => void {
  return () => {
    for (const end of ends) end()
  }
}
