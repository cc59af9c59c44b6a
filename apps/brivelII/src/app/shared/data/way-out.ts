import { DestroyRef, ElementRef, inject, Injector } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';

/** How a screen in a modal is left. */
interface Screen {
  /** Its own question, such as that of a form. */
  mayLeave?: () => boolean | Promise<boolean>;
  /** What was done there, though the person left without closing it by a button of its own. */
  leftWith: () => unknown;
}

interface WayOut extends Screen {
  /** Whether text that the person typed there would be lost. */
  hasText: () => boolean;
  ask: () => Promise<boolean>;
}

type Field = HTMLIonInputElement | HTMLIonTextareaElement;

/** Of each screen in a modal, the one on top first: a stack has several. */
const waysOut = new WeakMap<HTMLIonModalElement, WayOut[]>();

const waysOf = (overlay: HTMLIonModalElement) => waysOut.get(overlay) ?? [];

/** For a screen while it is made. */
export function addWayOut(overlay: HTMLIonModalElement, screen: Screen): void {
  const injector = inject(Injector);
  // Who closes it by a button of its own, or by code, has been asked already.
  const asks = () => {
    overlay.canDismiss = async (_result, role) => !turnsBack(role) || mayLeave(waysOf(overlay));
  };
  const wayOut = {
    ...screen,
    hasText: watchText(asks),
    ask: () =>
      injector
        .get(AlertsService)
        .confirm('shared.unsaved.title', 'shared.unsaved.more', 'shared.unsaved.leave'),
  };
  waysOut.set(overlay, [wayOut, ...waysOf(overlay)]);
  inject(DestroyRef).onDestroy(() =>
    waysOut.set(
      overlay,
      waysOf(overlay).filter((other) => other !== wayOut),
    ),
  );
  if (screen.mayLeave) asks();
}

export const leftWith = (overlay: HTMLIonModalElement) =>
  waysOf(overlay)
    .map((wayOut) => wayOut.leftWith())
    .find((answer) => answer !== undefined);

/** From a page that lies on others of the same modal to the one below, or else out of the modal. */
export async function turnBack(overlay: HTMLIonModalElement): Promise<void> {
  const stack = overlay.querySelector('ion-nav');
  if (!(await stack?.canGoBack())) await overlay.dismiss(undefined, 'backdrop');
  else if (await mayLeave(waysOf(overlay).slice(0, 1))) await stack?.pop();
}

const turnsBack = (role?: string) => role === 'backdrop' || role === 'gesture';

/** Screens that don't ask by themselves are asked for together. */
async function mayLeave(ways: WayOut[]): Promise<boolean> {
  const own = ways.flatMap((way) => way.mayLeave ?? []);
  for (const ask of own) if (!(await ask())) return false;
  return own.length > 0 || (await ways.find((way) => way.hasText())?.ask()) !== false;
}

function watchText(begins: () => void): () => boolean {
  const before = new Map<Field, string>();
  const host = inject<ElementRef<HTMLElement>>(ElementRef, { optional: true });
  host?.nativeElement.addEventListener('ionFocus', ({ target }) => {
    if (!(target instanceof Element) || !target.matches('ion-input:not([type=password]), ion-textarea'))
      return;
    const field = target as Field;
    if (!before.has(field)) before.set(field, textOf(field));
    begins();
  });
  return () =>
    [...before].some(([field, text]) => field.isConnected && textOf(field) && textOf(field) !== text);
}

const textOf = ({ value }: Field) => String(value ?? '').trim();
