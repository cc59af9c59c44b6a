import { DestroyRef, ElementRef, inject } from '@angular/core';
import { guardPageUnload } from '@app/platform/data/unsaved-changes';

/** What a modal needs to know from its screen before it closes. */
interface ScreenCallbacks {
  /** The screen's own check whether it may be closed. A form may ask about unsaved changes here. */
  canLeave?: () => boolean | Promise<boolean>;
  /** Whether there are unsaved changes other than typed text. */
  hasUnsaved: () => boolean;
  /** The result if people close the modal without one of the screen's own buttons. */
  resultOnDismiss: () => unknown;
  /** Asks whether the typed text may be discarded. */
  confirmDiscard: () => Promise<boolean>;
}

interface RegisteredScreen extends ScreenCallbacks {
  /** Whether the person has typed a text. */
  hasText: () => boolean;
}

type Field = HTMLIonInputElement | HTMLIonTextareaElement;

/** The screens of each modal, with the top one first. A modal with a stack of pages has several. */
const screensByModal = new WeakMap<HTMLIonModalElement, RegisteredScreen[]>();

const screensOf = (overlay: HTMLIonModalElement) => screensByModal.get(overlay) ?? [];

let isUnloadGuarded = false;

/** Registers a screen of a modal. Call it in the screen's constructor. */
export function registerModalScreen(modal: HTMLIonModalElement, callbacks: ScreenCallbacks): void {
  if (!isUnloadGuarded) {
    guardPageUnload(hasUnsavedChanges);
    isUnloadGuarded = true;
  }
  // Only ask if people close the modal with a gesture or a tap beside it. The screen's own buttons have already asked.
  const askBeforeClosing = () => {
    modal.canDismiss = async (_result, role) =>
      !isDismissedByGesture(role) || canLeaveScreens(screensOf(modal));
  };
  const screen = { ...callbacks, hasText: watchTypedText(askBeforeClosing) };
  screensByModal.set(modal, [screen, ...screensOf(modal)]);
  inject(DestroyRef).onDestroy(() => {
    const otherScreens = screensOf(modal).filter((other) => other !== screen);
    screensByModal.set(modal, otherScreens);
  });
  if (callbacks.canLeave) {
    askBeforeClosing();
  }
}

function hasUnsavedChanges(): boolean {
  const openModals = [...document.querySelectorAll<HTMLIonModalElement>('ion-modal.show-modal')];
  return openModals.flatMap(screensOf).some((screen) => screen.hasText() || screen.hasUnsaved());
}

export const findResultOnDismiss = (modal: HTMLIonModalElement) =>
  screensOf(modal)
    .map((screen) => screen.resultOnDismiss())
    .find((result) => result !== undefined);

/** Returns the top modal. If this is only a small panel in a corner, it returns the modal below. */
export function topCoveringModal(topModal: HTMLIonModalElement | undefined): HTMLIonModalElement | undefined {
  const coversPage = (modal: HTMLIonModalElement) => modal.showBackdrop !== false;
  if (!topModal || coversPage(topModal)) return topModal;

  const visibleModals = document.querySelectorAll<HTMLIonModalElement>('ion-modal:not(.overlay-hidden)');
  return [...visibleModals].filter(coversPage).at(-1);
}

/** Returns the stack of pages in a modal if there is a page to go back to. The product editor manages its own stack. */
function pageStackOf(modal: Element): HTMLIonNavElement | undefined {
  const pageStack = modal.querySelector<HTMLIonNavElement>('ion-nav:not(.productBase)');
  const hasSeveralPages = pageStack && pageStack.childElementCount > 1;
  return hasSeveralPages ? pageStack : undefined;
}

export const hasPreviousPage = (overlay: Element) => !!pageStackOf(overlay);

/** Goes back to the previous page of the modal, or closes the modal if there is none. */
export async function goBackOrDismiss(modal: HTMLIonModalElement): Promise<void> {
  const pageStack = pageStackOf(modal);
  const canGoBack = await pageStack?.canGoBack();
  if (!canGoBack) {
    await modal.dismiss(undefined, 'backdrop');
    return;
  }
  const topScreen = screensOf(modal).slice(0, 1);
  if (await canLeaveScreens(topScreen)) {
    await pageStack?.pop();
  }
}

const isDismissedByGesture = (role?: string) => role === 'backdrop' || role === 'gesture';

/**
 * Calls `canLeave` of each screen that has this method. If none has it, people are asked once whether to discard the
 * texts that they have typed.
 */
async function canLeaveScreens(screens: RegisteredScreen[]): Promise<boolean> {
  const checks = screens.flatMap((screen) => screen.canLeave ?? []);
  for (const canLeave of checks) {
    if (!(await canLeave())) return false;
  }
  if (checks.length) return true;

  const screenWithText = screens.find((screen) => screen.hasText());
  return screenWithText ? screenWithText.confirmDiscard() : true;
}

/** Remembers the texts of all fields that people tap. Returns a function that tells whether one of them has changed. */
function watchTypedText(onFirstFocus: () => void): () => boolean {
  const initialTexts = new Map<Field, string>();
  const host = inject<ElementRef<HTMLElement>>(ElementRef, { optional: true });
  host?.nativeElement.addEventListener('ionFocus', ({ target }) => {
    const isTextField =
      target instanceof Element && target.matches('ion-input:not([type=password]), ion-textarea');
    if (!isTextField) return;

    const field = target as Field;
    if (!initialTexts.has(field)) {
      initialTexts.set(field, trimmedTextOf(field));
    }
    onFirstFocus();
  });
  return () =>
    [...initialTexts].some(([field, initialText]) => {
      const text = trimmedTextOf(field);
      return field.isConnected && text && text !== initialText;
    });
}

const trimmedTextOf = ({ value }: Field) => String(value ?? '').trim();
