/**
 * Ends the store when the person leaves the page, and starts the app again if they return. This is for a store that is
 * still opening its databases: Safari would stop it in the middle of this, and nobody could use them any more.
 */
export function endUntilReturn(store: { terminate?(): void }): void {
  store.terminate?.();
  window.addEventListener('pageshow', () => location.reload());
}
