import { isSafari } from '@app/platform/data/is-safari';

/**
 * Runs the action when the person leaves the page in Safari, but may return to it. Safari stops the store in the middle of
 * its work then, and a write that never ends would lock the database for the app when it is opened again. Other browsers
 * let the store finish.
 */
export function beforeSafariFreezesPage(action: () => void): void {
  if (!isSafari) return;

  window.addEventListener('pagehide', ({ persisted: canPersonReturn }) => {
    if (canPersonReturn) {
      action();
    }
  });
}

/**
 * Ends a store that is still opening its databases, and starts the app again if the person returns. Nothing could abort
 * its work.
 */
export function endUntilReturn(store: { terminate?(): void }): void {
  store.terminate?.();
  window.addEventListener('pageshow', () => location.reload());
}
