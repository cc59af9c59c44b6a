import { DestroyRef, ElementRef, inject } from '@angular/core';
import { guardPageUnload } from '@app/platform/data/unsaved-changes';

/** Functions of a screen that are needed when somebody closes its modal. */
interface Screen {
  /** The screen's own check whether it may be closed. A form may ask about unsaved changes here. */
  canLeave?: () => boolean | Promise<boolean>;
  /** Whether there are unsaved changes other than typed text. */
  hasUnsaved: () => boolean;
  /** The result if people close the modal without one of the screen's own buttons. */
  resultOnDismiss: () => unknown;
  /** Asks whether the typed text may be discarded. */
  ask: () => Promise<boolean>;
}

interface WayOut extends Screen {
  /** Whether the person has typed a text. */
  hasText: () => boolean;
}

type Field = HTMLIonInputElement | HTMLIonTextareaElement;

/** The screens of each modal, with the top one first. A modal with a stack of pages has several. */
const waysOut = new WeakMap<HTMLIonModalElement, WayOut[]>();

const waysOf = (overlay: HTMLIonModalElement) => waysOut.get(overlay) ?? [];

let isGuarded = false;

/** Registers a screen of a modal. Call it in the screen's constructor. */
export function registerModalScreen(overlay: HTMLIonModalElement, screen: Screen): void {
  if (!isGuarded) {
    guardPageUnload(hasUnsaved);
  }
  isGuarded = true;
  // Only ask if people close the modal with a gesture or a tap beside it. The screen's own buttons have already asked.
  const asks = () => {
    overlay.canDismiss = async (_result, role) => !turnsBack(role) || canLeave(waysOf(overlay));
  };
  const wayOut = { ...screen, hasText: watchText(asks) };
  waysOut.set(overlay, [wayOut, ...waysOf(overlay)]);
  inject(DestroyRef).onDestroy(() =>
    waysOut.set(
      overlay,
      waysOf(overlay).filter((other) => other !== wayOut),
    ),
  );
  if (screen.canLeave) {
    asks();
  }
}

const hasUnsaved = () =>
  [...document.querySelectorAll<HTMLIonModalElement>('ion-modal.show-modal')].some((overlay) =>
    waysOf(overlay).some((way) => way.hasText() || way.hasUnsaved()),
  );

export const resultOnDismiss = (overlay: HTMLIonModalElement) =>
  waysOf(overlay)
    .map((wayOut) => wayOut.resultOnDismiss())
    .find((answer) => answer !== undefined);

/** Returns the top modal. If it covers nothing, such as a small one in a corner, it returns the one below. */
export function topCoveringModal(top: HTMLIonModalElement | undefined): HTMLIonModalElement | undefined {
  if (top?.showBackdrop !== false) return top;
  return [...document.querySelectorAll<HTMLIonModalElement>('ion-modal:not(.overlay-hidden)')]
    .filter(({ showBackdrop }) => showBackdrop !== false)
    .at(-1);
}

/** Returns the stack of pages in a modal if there is a page to go back to. The product editor manages its own stack. */
function pagesOf(overlay: Element): HTMLIonNavElement | undefined {
  const pages = overlay.querySelector<HTMLIonNavElement>('ion-nav:not(.productBase)');
  return pages && pages.childElementCount > 1 ? pages : undefined;
}

export const hasPageBelow = (overlay: Element) => !!pagesOf(overlay);

/** Goes back to the previous page of the modal, or closes the modal if there is none. */
export async function goBackOrDismiss(overlay: HTMLIonModalElement): Promise<void> {
  const pages = pagesOf(overlay);
  if (!(await pages?.canGoBack())) {
    await overlay.dismiss(undefined, 'backdrop');
  } else if (await canLeave(waysOf(overlay).slice(0, 1))) {
    await pages?.pop();
  }
}

const turnsBack = (role?: string) => role === 'backdrop' || role === 'gesture';

/** Asks each screen with a check of its own. If there is none, it asks once whether all typed text may be discarded. */
async function canLeave(ways: WayOut[]): Promise<boolean> {
  const own = ways.flatMap((way) => way.canLeave ?? []);
  for (const ask of own) {
    if (!(await ask())) return false;
  }
  return own.length > 0 || (await ways.find((way) => way.hasText())?.ask()) !== false;
}

function watchText(begins: () => void): () => boolean {
  const before = new Map<Field, string>();
  const host = inject<ElementRef<HTMLElement>>(ElementRef, { optional: true });
  host?.nativeElement.addEventListener('ionFocus', ({ target }) => {
    if (!(target instanceof Element) || !target.matches('ion-input:not([type=password]), ion-textarea'))
      return;
    const field = target as Field;
    if (!before.has(field)) {
      before.set(field, textOf(field));
    }
    begins();
  });
  return () =>
    [...before].some(([field, text]) => field.isConnected && textOf(field) && textOf(field) !== text);
}

const textOf = ({ value }: Field) => String(value ?? '').trim();
