let isUrgent = false;

/** Starts the app anew though somebody may have typed something: what the page shows may not stay. */
export function reloadAtOnce(): void {
  isUrgent = true;
  location.reload();
}

/** Somebody has signed out: nothing of what they were writing is kept for the next start. */
export const mayNotStay = (): boolean => isUrgent;

/** Has the browser ask who reloads or closes the page, while there is something to lose. */
export function guardPage(hasUnsaved: () => boolean): void {
  addEventListener('beforeunload', (event) => {
    if (!isUrgent && hasUnsaved()) event.preventDefault();
  });
}
