import { DestroyRef, ElementRef, inject } from '@angular/core';
import { withTimeout } from '@common/wait';

/** How many milliseconds the other tabs have to answer. */
const TABS_ANSWER = 300;

let isUrgent = false;
const guards = new Set<() => boolean>();
let tabs: BroadcastChannel | undefined;

/** Reloads the app without asking about unsaved changes, because the current page must not stay open. */
export function forceReload(): void {
  isUrgent = true;
  location.reload();
}

/** True after somebody has signed out. Then their drafts must not be stored for the next start. */
export const mustDiscardDrafts = (): boolean => isUrgent;

/**
 * Lets the browser ask before the page is closed or reloaded while there are unsaved changes. Returns a function that
 * ends this.
 */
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

/**
 * Stops all questions about unsaved changes. Call it when somebody signs out and has already been asked, or has no
 * choice.
 */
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

/** Whether another tab has unsaved changes, which would be lost if the person signs out. */
export async function isWritingElsewhere(): Promise<boolean> {
  answerTabs();
  const said = new Promise<boolean>((resolve) => {
    tabs?.addEventListener('message', ({ data }) => data === 'yes' && resolve(true));
  });
  tabs?.postMessage('ask');
  return withTimeout(said, TABS_ANSWER, false);
}

/** Pages that the person has left without saving. They may still exist behind the current page. */
const left = new WeakSet<object>();
export const ignoreUnsavedChanges = (page: object): void => void left.add(page);

/**
 * Like `guardPageUnload()`, but it ends when the current component is destroyed. If the route of a `page` asks about
 * unsaved changes itself, the page is ignored after the person has left it.
 */
export function guardUnsavedChanges(hasUnsaved: () => boolean, page?: object): void {
  const host = inject<ElementRef<HTMLElement>>(ElementRef, { optional: true })?.nativeElement;
  const isLeft = () => !!page && left.has(page) && !!host?.closest('.ion-page-hidden');
  inject(DestroyRef).onDestroy(guardPageUnload(() => !isLeft() && hasUnsaved()));
}
