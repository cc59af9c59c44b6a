/** Whether somebody opened the page, and the browser didn't only load it again. */
export function isNewNavigation(): boolean {
  const [load] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return load?.type === 'navigate';
}
