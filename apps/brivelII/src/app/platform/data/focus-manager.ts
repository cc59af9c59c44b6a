import { findPageHeading } from './heading';
import { isElementVisible } from './is-element-visible';
import { getPendingWork } from './pending-work';
import { hasPhysicalKeyboard, isNothingFocused } from './physical-keyboard';

/** The delay in milliseconds before the focus is checked. Until then, a closing dialog may restore it by itself. */
const FOCUS_CHECK_DELAY_MS = 250;
/** How many previously focused elements are remembered. */
const MAX_FOCUS_HISTORY = 40;

/** Keys that can make the focused element disappear, for example by closing a dialog or deleting a row. */
const ACTION_KEYS = new Set(['Enter', ' ', 'Escape', 'Delete', 'Backspace']);
/** In the fields for a code, the last digit submits the form, so every key counts as an action. */
const CODE_FIELD = 'app-code-boxes *';
const DIALOG_TAGS = ['ion-modal', 'ion-popover', 'ion-alert', 'ion-action-sheet'];
const OVERLAYS = `${DIALOG_TAGS.join()}, ion-loading, ion-menu`;
const CONTAINERS = `${OVERLAYS}, ion-toast, .ion-page`;
const FOCUSABLE = 'a[href], button, input, select, textarea, [tabindex]';
const TEXT_FIELDS = 'input, textarea';

/** An element that had the focus, and its position in the page, to find what replaces it if it disappears. */
interface FocusedElement {
  element: HTMLElement;
  tagName: string;
  /** The ancestors of the element from the inside out, each with the index of its child that contains the element. */
  ancestors: { parent: Element; childIndex: number }[];
  /** The page or dialog that contains the element. */
  container: Element | null;
}

interface OpenPage {
  page: Element;
  /** The element that had the focus when the page opened. Usually this is the button or link that opened it. */
  opener?: HTMLElement;
}

/**
 * Moves the focus for people who use a keyboard or a screen reader:
 * - When a page opens, its heading gets the focus. The same happens when a page shows its next step. The attribute
 *   `data-step` of a heading says to which step it belongs.
 * - When the focused element disappears, the element that took its place gets the focus, or the previously focused one.
 *   This happens only when the action that the key started has ended, and if nothing else has the focus by then.
 */
export class FocusManager {
  private focusHistory: FocusedElement[] = [];
  /** The element on which the last key was pressed. Undefined after a tap. */
  private lastKeyTarget?: Element;
  private isPointerUsed = false;
  /** The page that has opened since the last key press, and whether it is new or the person has returned to it. */
  private openedPage?: { page: Element; isNew: boolean };
  private openPages: OpenPage[] = [];
  /** The step that the page showed when the last key was pressed. */
  private currentStep?: string;
  /**
   * The work that was already running when a key was pressed. Each open dialog has its own list, and the index is the
   * number of dialogs that were open.
   */
  private workBeforeKey: Promise<unknown>[][] = [];
  private checkTimer?: ReturnType<typeof setTimeout>;
  private readonly pageObserver = new MutationObserver(() => this.scheduleFocusCheck());

  constructor() {
    const options = { capture: true, passive: true };
    document.addEventListener('keydown', (event) => this.handleKeydown(event), options);
    document.addEventListener('pointerdown', () => this.handlePointerdown(), options);
    document.addEventListener('click', (event) => this.handleClick(event), options);
    document.addEventListener('focusin', (event) => this.rememberFocus(event), options);
    this.openPages = [...document.querySelectorAll('.ion-page')].map((page) => ({ page }));
    document.addEventListener(
      'ionViewDidEnter',
      ({ target }) => this.handleOpenedPage(target as Element),
      true,
    );
  }

  private handleKeydown(event: KeyboardEvent): void {
    this.isPointerUsed = false;
    const isInCodeField = event.target instanceof Element && event.target.matches(CODE_FIELD);
    if (ACTION_KEYS.has(event.key) || isInCodeField) {
      this.startWatching(event);
    } else {
      this.stopWatching();
    }
  }

  private handlePointerdown(): void {
    this.isPointerUsed = true;
    this.stopWatching();
  }

  /** Screen readers can click a button without a key event, so such a click counts as a key press. */
  private handleClick(event: MouseEvent): void {
    const isWithoutPointer = event.isTrusted && !event.detail && !this.isPointerUsed;
    if (isWithoutPointer) {
      this.startWatching(event);
    }
  }

  private handleOpenedPage(page: Element): void {
    // In an `ion-nav`, pages can stand side by side. The first one then counts as a part of the page around it.
    if (!page.matches('ion-router-outlet > *, ion-nav > :not(:first-child)')) return;

    const isNew = !this.openPages.some((openPage) => openPage.page === page);
    if (isNew) {
      this.openPages = this.openPages.filter((openPage) => openPage.page.isConnected);
      this.openPages.push({ page, opener: this.focusHistory.at(-1)?.element });
    }
    if (!this.lastKeyTarget) return;

    this.openedPage = { page, isNew };
    this.scheduleFocusCheck();
  }

  /** After a key press, watches whether the focused element disappears or another page or step opens. */
  private startWatching({ target }: Event): void {
    this.lastKeyTarget = target instanceof Element ? target : undefined;
    this.openedPage = undefined;
    const dialogCount = countOpenDialogs();
    // Forget the lists of dialogs that have closed.
    this.workBeforeKey.length = dialogCount;
    this.workBeforeKey[dialogCount] = getPendingWork();
    // The page may show a dialog before it goes to the next step, so the current step is remembered here.
    this.currentStep = findStepHeading()?.dataset['step'] ?? this.currentStep;
    // The delay starts again with each key.
    clearTimeout(this.checkTimer);
    this.checkTimer = undefined;
    this.pageObserver.observe(document.body, {
      subtree: true,
      childList: true,
      attributes: true,
      attributeFilter: ['class', 'hidden'],
    });
  }

  /** Stops watching when the person does something else, so that the focus isn't moved away from there. */
  private stopWatching(): void {
    this.lastKeyTarget = undefined;
    this.openedPage = undefined;
    this.pageObserver.disconnect();
  }

  private rememberFocus(event: Event): void {
    // In a component of Ionic, the focused element is inside the event's target.
    const [element] = event.composedPath();
    if (!(element instanceof HTMLElement) || !(event.target instanceof Element)) return;

    this.focusHistory = this.focusHistory.filter((previous) => {
      const isStillOpen = (previous.container ?? previous.element).isConnected;
      return isStillOpen && previous.element !== element;
    });
    this.focusHistory.push(describeFocusedElement(element, event.target));
    if (this.focusHistory.length > MAX_FOCUS_HISTORY) {
      this.focusHistory.shift();
    }
  }

  private scheduleFocusCheck(): void {
    if (this.checkTimer) return;

    const timer = setTimeout(() => {
      // By the next frame, the previous page is hidden.
      requestAnimationFrame(() => {
        const isReplaced = this.checkTimer !== timer;
        if (isReplaced) return;

        this.checkTimer = undefined;
        this.checkFocus();
      });
    }, FOCUS_CHECK_DELAY_MS);
    this.checkTimer = timer;
  }

  private checkFocus(): void {
    if (!this.lastKeyTarget) return;

    if (this.openedPage) {
      const { page, isNew } = this.openedPage;
      const opener = isNew ? undefined : this.findOpenerOfClosedPage(this.lastKeyTarget);
      this.focusOpenedPage(page, opener ?? findFocusableHeading(page));
      return;
    }

    const stepHeading = findStepHeading();
    const step = stepHeading?.dataset['step'];
    const hasNewStep = this.currentStep !== undefined && step !== this.currentStep;
    if (stepHeading && hasNewStep) {
      this.currentStep = step;
      this.focusStepHeading(stepHeading);
    } else if (isNothingFocused()) {
      this.restoreLostFocus();
    }
  }

  /** When the person has returned to a page, finds the element with which they had left it. */
  private findOpenerOfClosedPage(lastKeyTarget: Element): HTMLElement | undefined {
    // The key was pressed on this page, so no other page has closed.
    if (isElementVisible(lastKeyTarget)) return undefined;

    const closedPages = this.openPages.filter(({ page }) => !page.isConnected);
    return closedPages.reverse().find(({ opener }) => isElementVisible(opener))?.opener;
  }

  private focusStepHeading(heading: HTMLElement): void {
    const { activeElement } = document;
    const isTypingInNewStep =
      activeElement !== this.lastKeyTarget &&
      activeElement?.matches(TEXT_FIELDS) &&
      isElementVisible(activeElement);
    if (isTypingInNewStep) return;

    heading.tabIndex = -1;
    heading.focus();
  }

  /** Moves the focus to a suitable element, because the focused one has disappeared. */
  private restoreLostFocus(): void {
    const workBeforeKey = this.workBeforeKey[countOpenDialogs()];
    const workSinceKey = workBeforeKey
      ? getPendingWork().filter((work) => !workBeforeKey.includes(work))
      : [];
    if (workSinceKey.length) {
      void Promise.allSettled(workSinceKey).then(() => this.scheduleFocusCheck());
      return;
    }

    const lastFocused = this.focusHistory.at(-1);
    if (lastFocused && isReplacedBySpinner(lastFocused)) return;
    if (isElementVisible(lastFocused?.element)) return;

    const elementToFocus = findElementToFocus(this.focusHistory);
    // On a phone, focusing a field would open the keyboard over half of the screen.
    const opensKeyboard = !hasPhysicalKeyboard() && elementToFocus?.matches(TEXT_FIELDS);
    if (!opensKeyboard) {
      elementToFocus?.focus();
    }
  }

  private focusOpenedPage(page: Element, elementToFocus?: HTMLElement): void {
    const { activeElement } = document;
    const overlay = isElementVisible(activeElement) ? activeElement?.closest(OVERLAYS) : undefined;
    // The dialog or menu that opened the page may still be closing.
    const isBelowOverlay = !!overlay && !overlay.contains(page);
    if (!elementToFocus || isBelowOverlay) return;

    this.openedPage = undefined;
    // The new page's step is the current one. Otherwise it would look like the next step of the previous page.
    this.currentStep = findStepHeading()?.dataset['step'] ?? this.currentStep;
    // Screen readers can move the focus without a key, so the person may already be somewhere on the new page.
    const hasMovedOn =
      isElementVisible(activeElement) &&
      (page.contains(activeElement) || activeElement?.matches(TEXT_FIELDS));
    if (!hasMovedOn) {
      elementToFocus.focus();
    }
  }
}

const OPEN_DIALOGS = DIALOG_TAGS.map((tag) => `${tag}:not(.overlay-hidden)`).join();
const findOpenDialogs = () => document.querySelectorAll(OPEN_DIALOGS);
/** The number of open dialogs, menus and alerts over the page. */
export const countOpenDialogs = () => findOpenDialogs().length;

/** The heading of the current step, if the page has steps. If a dialog is open, only its own steps count. */
function findStepHeading(): HTMLElement | undefined {
  const topDialog = [...findOpenDialogs()].at(-1);
  const stepHeadings = (topDialog ?? document).querySelectorAll<HTMLElement>('[data-step]');
  return [...stepHeadings].reverse().find(isElementVisible);
}

/** Describes an element that has the focus. `host` is the component around it, or the element itself. */
function describeFocusedElement(element: HTMLElement, host: Element): FocusedElement {
  const container = host.closest(CONTAINERS);
  const ancestors: FocusedElement['ancestors'] = [];
  let child = host;
  while (child !== container && child.parentElement) {
    const parent = child.parentElement;
    ancestors.push({ parent, childIndex: [...parent.children].indexOf(child) });
    child = parent;
  }
  return { element, tagName: host.localName, ancestors, container };
}

/** Whether a spinner has replaced an element for now. The element returns when the work has ended. */
function isReplacedBySpinner({ ancestors }: FocusedElement): boolean {
  const visibleAncestor = ancestors.find(({ parent }) => isElementVisible(parent));
  if (!visibleAncestor) return false;

  const { parent, childIndex } = visibleAncestor;
  return !!parent.children[childIndex]?.matches('ion-spinner');
}

/** The element that last had the focus and is still visible, or what replaces it on a page that is still open. */
function findElementToFocus(focusHistory: readonly FocusedElement[]): HTMLElement | undefined {
  for (const focused of [...focusHistory].reverse()) {
    if (isElementVisible(focused.element)) return focused.element;

    const { container } = focused;
    if (container && isElementVisible(container)) {
      return findReplacement(focused) ?? findFocusableHeading(container);
    }
  }
  return undefined;
}

/**
 * The element that took the place of a removed one, or the nearest one. In a list, this is the same button of the next
 * row.
 */
function findReplacement({ ancestors, tagName }: FocusedElement): HTMLElement | undefined {
  for (const [level, { parent, childIndex }] of ancestors.entries()) {
    if (!isElementVisible(parent)) continue;

    const ancestorsInRow = ancestors.slice(0, level).reverse();
    const pathInRow = ancestorsInRow.map((ancestor) => ancestor.childIndex);
    const findInRow = (row: Element | undefined) =>
      findSameControl(row, pathInRow, tagName) ?? findFirstFocusable(row);

    const nextRow = parent.children[childIndex];
    const previousRow = parent.children[childIndex - 1];
    const replacement = findInRow(nextRow) ?? findInRow(previousRow) ?? findFirstFocusable(parent);
    if (replacement) return replacement;
  }
  return undefined;
}

/** Finds an element of the same kind at the same position in another row of a list. */
function findSameControl(
  row: Element | undefined,
  pathInRow: readonly number[],
  tagName: string,
): HTMLElement | undefined {
  let element = row;
  for (const childIndex of pathInRow) {
    element = element?.children[childIndex];
  }
  return element?.localName === tagName ? findFirstFocusable(element) : undefined;
}

function findFocusableHeading(page: Element): HTMLElement | undefined {
  const firstHeading = [...page.querySelectorAll('h1')].find(isElementVisible);
  const isInModal = page.matches('ion-nav > *');
  const heading = isInModal ? firstHeading : (findPageHeading(page) ?? firstHeading);
  if (heading) {
    heading.tabIndex = -1;
  }
  return heading;
}

/** The first element that can be focused. Ionic's components have the real button or link in their shadow root. */
function findFirstFocusable(container?: Element): HTMLElement | undefined {
  if (!container) return undefined;

  for (const element of [container, ...container.querySelectorAll('*')]) {
    const control = element.matches(FOCUSABLE)
      ? element
      : element.shadowRoot?.querySelector('button, a[href]');
    if (control instanceof HTMLElement && canBeFocused(control)) return control;
  }
  return undefined;
}

function canBeFocused(control: HTMLElement): boolean {
  return control.tabIndex >= 0 && !control.matches(':disabled') && isElementVisible(control);
}
