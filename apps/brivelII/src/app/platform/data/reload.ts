import { DestroyRef, inject } from '@angular/core';

let isUrgent = false;

/** Starts the app anew though somebody may have typed something: what the page shows may not stay. */
export function reloadAtOnce(): void {
  isUrgent = true;
  location.reload();
}

/** Somebody has signed out: nothing of what they were writing is kept for the next start. */
export const mayNotStay = (): boolean => isUrgent;

/** Has the browser ask who reloads or closes the page, while there is something to lose. Answers with how to end it. */
export function guardPage(hasUnsaved: () => boolean): () => void {
  const ask = (event: Event) => {
    if (!isUrgent && hasUnsaved()) event.preventDefault();
  };
  addEventListener('beforeunload', ask);
  return () => removeEventListener('beforeunload', ask);
}

/** The same for a screen while it is made. A listener of its own would ask for every `false` that it answers. */
export function guardScreen(hasUnsaved: () => boolean): void {
  inject(DestroyRef).onDestroy(guardPage(hasUnsaved));
}
