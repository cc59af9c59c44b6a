/** Whether the page was opened by a link or an address, and not reloaded. */
export function isNewNavigation(): boolean {
  const [pageLoad] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return pageLoad?.type === 'navigate';
}
