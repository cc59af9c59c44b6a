import { DestroyRef, ElementRef, inject } from '@angular/core';
import { withTimeout } from '@common/wait';

/** How many milliseconds the other tabs have to answer. */
const TABS_TIMEOUT_MS = 300;

let ignoresUnsavedChanges = false;
const unsavedChangesChecks = new Set<() => boolean>();
let tabsChannel: BroadcastChannel | undefined;

/** Reloads the app without asking about unsaved changes, because the current page must not stay open. */
export function forceReload(): void {
  ignoresUnsavedChanges = true;
  location.reload();
}

/** True after somebody has signed out. Then their drafts must not be stored for the next start. */
export const mustDiscardDrafts = (): boolean => ignoresUnsavedChanges;

/**
 * Lets the browser ask before the page is closed or reloaded while there are unsaved changes. Returns a function that
 * ends this.
 */
export function guardPageUnload(hasUnsaved: () => boolean): () => void {
  const ask = (event: Event) => {
    if (!ignoresUnsavedChanges && hasUnsaved()) {
      event.preventDefault();
    }
  };
  addEventListener('beforeunload', ask);
  unsavedChangesChecks.add(hasUnsaved);
  answerOtherTabs();
  return () => {
    removeEventListener('beforeunload', ask);
    unsavedChangesChecks.delete(hasUnsaved);
  };
}

export const hasUnsavedChanges = (): boolean =>
  !ignoresUnsavedChanges && [...unsavedChangesChecks].some((hasUnsaved) => hasUnsaved());

/**
 * Stops all questions about unsaved changes. Call it when somebody signs out and has already been asked, or has no
 * choice.
 */
export const stopAskingAboutChanges = (): void => void (ignoresUnsavedChanges = true);

function answerOtherTabs(): void {
  if (tabsChannel || !('BroadcastChannel' in globalThis)) return;
  tabsChannel = new BroadcastChannel('unsaved');
  tabsChannel.addEventListener('message', ({ data }) => {
    if (data === 'ask' && hasUnsavedChanges()) {
      tabsChannel?.postMessage('yes');
    }
  });
}

/** Whether another tab has unsaved changes, which would be lost if the person signs out. */
export async function hasUnsavedChangesInOtherTab(): Promise<boolean> {
  answerOtherTabs();
  const said = new Promise<boolean>((resolve) => {
    tabsChannel?.addEventListener('message', ({ data }) => data === 'yes' && resolve(true));
  });
  tabsChannel?.postMessage('ask');
  return withTimeout(said, TABS_TIMEOUT_MS, false);
}

/** Pages that the person has left without saving. They may still exist behind the current page. */
const leftPages = new WeakSet<object>();
export const ignoreUnsavedChanges = (page: object): void => void leftPages.add(page);

/**
 * Like `guardPageUnload()`, but it ends when the current component is destroyed. If the route of a `page` asks about
 * unsaved changes itself, the page is ignored after the person has left it.
 */
export function guardUnsavedChanges(hasUnsaved: () => boolean, page?: object): void {
  const host = inject<ElementRef<HTMLElement>>(ElementRef, { optional: true })?.nativeElement;
  const isLeft = () => !!page && leftPages.has(page) && !!host?.closest('.ion-page-hidden');
  inject(DestroyRef).onDestroy(guardPageUnload(() => !isLeft() && hasUnsaved()));
}
