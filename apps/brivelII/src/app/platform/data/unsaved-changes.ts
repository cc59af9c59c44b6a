import { DestroyRef, ElementRef, inject } from '@angular/core';
import { withTimeout } from '@common/wait';

/** How many milliseconds other tabs of the app have to answer. */
const TABS_TIMEOUT_MS = 300;

let ignoresUnsavedChanges = false;
/** For each open page with a form, a function that says whether the form has unsaved changes. */
const unsavedChangesChecks = new Set<() => boolean>();
/** The channel through which the app's tabs ask each other about unsaved changes. */
let tabsChannel: BroadcastChannel | undefined;

/** Reloads the app without asking about unsaved changes, because the current page must not stay open. */
export function forceReload(): void {
  ignoresUnsavedChanges = true;
  location.reload();
}

/** True after somebody has signed out. Then their drafts must not be stored for the next start. */
export const mustDiscardDrafts = (): boolean => ignoresUnsavedChanges;

/**
 * Makes the browser ask before the app is closed or reloaded while `hasUnsaved()` is true. Call the returned function to
 * end this.
 */
export function guardPageUnload(hasUnsaved: () => boolean): () => void {
  const askBeforeUnload = (event: Event) => {
    if (!ignoresUnsavedChanges && hasUnsaved()) {
      // This call makes the browser ask the person.
      event.preventDefault();
    }
  };
  addEventListener('beforeunload', askBeforeUnload);
  unsavedChangesChecks.add(hasUnsaved);
  answerOtherTabs();
  return () => {
    removeEventListener('beforeunload', askBeforeUnload);
    unsavedChangesChecks.delete(hasUnsaved);
  };
}

export function hasUnsavedChanges(): boolean {
  if (ignoresUnsavedChanges) return false;
  return [...unsavedChangesChecks].some((hasUnsaved) => hasUnsaved());
}

/**
 * Ends all questions about unsaved changes. Call it when somebody signs out. Either they have already been asked, or
 * they have to be signed out anyway.
 */
export function stopAskingAboutChanges(): void {
  ignoresUnsavedChanges = true;
}

/** Tells other tabs that this one has unsaved changes, if they ask. */
function answerOtherTabs(): void {
  const isSupported = 'BroadcastChannel' in globalThis;
  if (tabsChannel || !isSupported) return;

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
  const answer = new Promise<boolean>((resolve) => {
    tabsChannel?.addEventListener('message', ({ data }) => {
      if (data === 'yes') {
        resolve(true);
      }
    });
  });
  tabsChannel?.postMessage('ask');
  return withTimeout(answer, TABS_TIMEOUT_MS, false);
}

/** Pages that the person has left without saving. They may still exist behind the current page. */
const leftPages = new WeakSet<object>();

/** Stops asking about the unsaved changes of a page, because the person has left it without saving. */
export function ignoreUnsavedChanges(page: object): void {
  leftPages.add(page);
}

/**
 * Makes the browser ask about unsaved changes, like `guardPageUnload()`, until the current component is destroyed. If the
 * route also asks when the person leaves the page, pass the `page`. Then they aren't asked twice.
 */
export function guardUnsavedChanges(hasUnsaved: () => boolean, page?: object): void {
  const host = inject<ElementRef<HTMLElement>>(ElementRef, { optional: true })?.nativeElement;
  const isPageLeft = () => {
    const isHidden = !!host?.closest('.ion-page-hidden');
    return !!page && leftPages.has(page) && isHidden;
  };
  const endGuard = guardPageUnload(() => !isPageLeft() && hasUnsaved());
  inject(DestroyRef).onDestroy(endGuard);
}
