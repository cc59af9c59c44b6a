import { DestroyRef, ElementRef, inject } from '@angular/core';
import { guardPageUnload } from '@app/platform/data/unsaved-changes';

/** How a screen in a modal is left. */
interface Screen {
  /** Its own question, such as that of a form. */
  canLeave?: () => boolean | Promise<boolean>;
  /** Whether there is more to lose than typed text. */
  hasUnsaved: () => boolean;
  /** What was done there, though the person left without closing it by a button of its own. */
  resultOnDismiss: () => unknown;
  /** Asks whether text may be lost. */
  ask: () => Promise<boolean>;
}

interface WayOut extends Screen {
  /** Whether the person typed something there. */
  hasText: () => boolean;
}

type Field = HTMLIonInputElement | HTMLIonTextareaElement;

/** Of each screen in a modal, the one on top first: a stack has several. */
const waysOut = new WeakMap<HTMLIonModalElement, WayOut[]>();

const waysOf = (overlay: HTMLIonModalElement) => waysOut.get(overlay) ?? [];

let isGuarded = false;

/** For a screen while it is made. */
export function registerModalScreen(overlay: HTMLIonModalElement, screen: Screen): void {
  if (!isGuarded) {
    guardPageUnload(hasUnsaved);
  }
  isGuarded = true;
  // Who closes it by a button of its own, or by code, has been asked already.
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

/** Of a modal that stands in a corner and covers nothing, the one beneath it. */
export function topCoveringModal(top: HTMLIonModalElement | undefined): HTMLIonModalElement | undefined {
  if (top?.showBackdrop !== false) return top;
  return [...document.querySelectorAll<HTMLIonModalElement>('ion-modal:not(.overlay-hidden)')]
    .filter(({ showBackdrop }) => showBackdrop !== false)
    .at(-1);
}

/** A modal's own pages, as long as one lies on others. The editor of a product looks after its pages itself. */
function pagesOf(overlay: Element): HTMLIonNavElement | undefined {
  const pages = overlay.querySelector<HTMLIonNavElement>('ion-nav:not(.productBase)');
  return pages && pages.childElementCount > 1 ? pages : undefined;
}

export const hasPageBelow = (overlay: Element) => !!pagesOf(overlay);

/** From a page that lies on others of the same modal to the one below, or else out of the modal. */
export async function goBackOrDismiss(overlay: HTMLIonModalElement): Promise<void> {
  const pages = pagesOf(overlay);
  if (!(await pages?.canGoBack())) {
    await overlay.dismiss(undefined, 'backdrop');
  } else if (await canLeave(waysOf(overlay).slice(0, 1))) {
    await pages?.pop();
  }
}

const turnsBack = (role?: string) => role === 'backdrop' || role === 'gesture';

/** Screens that don't ask by themselves are asked for together. */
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
