import { DestroyRef, ElementRef, inject } from '@angular/core';
import { withTimeout } from '@common/wait';

/** By then the other tabs have said whether somebody is writing there. */
const TABS_ANSWER = 300;

let isUrgent = false;
const guards = new Set<() => boolean>();
let tabs: BroadcastChannel | undefined;

/** Starts the app anew though somebody may have typed something: what the page shows may not stay. */
export function forceReload(): void {
  isUrgent = true;
  location.reload();
}

/** Somebody has signed out: nothing of what they were writing is kept for the next start. */
export const mustDiscardDrafts = (): boolean => isUrgent;

/** Has the browser ask who reloads or closes the page, while there is something to lose. Answers with how to end it. */
export function guardPageUnload(hasUnsaved: () => boolean): () => void {
  const ask = (event: Event) => {
    if (!isUrgent && hasUnsaved()) {
      event.preventDefault();
    }
  };
  addEventListener('beforeunload', ask);
  guards.add(hasUnsaved);
  answerTabs();
  return () => {
    removeEventListener('beforeunload', ask);
    guards.delete(hasUnsaved);
  };
}

export const hasUnsavedChanges = (): boolean => !isUrgent && [...guards].some((hasUnsaved) => hasUnsaved());

/** For somebody who signs out and was asked about their unsaved changes, or has no choice: no page asks them again. */
export const giveUpChanges = (): void => void (isUrgent = true);

function answerTabs(): void {
  if (tabs || !('BroadcastChannel' in globalThis)) return;
  tabs = new BroadcastChannel('unsaved');
  tabs.addEventListener('message', ({ data }) => {
    if (data === 'ask' && hasUnsavedChanges()) {
      tabs?.postMessage('yes');
    }
  });
}

/** Whether something is being written in another tab, which ends with the session. */
export async function isWritingElsewhere(): Promise<boolean> {
  answerTabs();
  const said = new Promise<boolean>((resolve) => {
    tabs?.addEventListener('message', ({ data }) => data === 'yes' && resolve(true));
  });
  tabs?.postMessage('ask');
  return withTimeout(said, TABS_ANSWER, false);
}

/** Pages that were left with what was changed in them. They may live on behind others. */
const left = new WeakSet<object>();
export const ignoreUnsavedChanges = (page: object): void => void left.add(page);

/**
 * The same for a screen while it is made. A listener of its own would ask for every `false` that it answers. A `page` whose
 * route asks who leaves it says so: nobody is asked again for it elsewhere.
 */
export function guardUnsavedChanges(hasUnsaved: () => boolean, page?: object): void {
  const host = inject<ElementRef<HTMLElement>>(ElementRef, { optional: true })?.nativeElement;
  const isLeft = () => !!page && left.has(page) && !!host?.closest('.ion-page-hidden');
  inject(DestroyRef).onDestroy(guardPageUnload(() => !isLeft() && hasUnsaved()));
}
