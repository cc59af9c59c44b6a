let isUrgent = false;

/** Starts the app anew though somebody may have typed something: what the page shows may not stay. */
export function reloadAtOnce(): void {
  isUrgent = true;
  location.reload();
}

/** Has the browser ask who reloads or closes the page, while there is something to lose. */
export function guardPage(hasUnsaved: () => boolean): void {
  addEventListener('beforeunload', (event) => {
    if (!isUrgent && hasUnsaved()) event.preventDefault();
  });
}
